// The form for people: lines, indentation, and remarks.

#include <gtest/gtest.h>

#include <tavor/soapSerialize.h>
#include "plants.h"

namespace Garden {
namespace {

std::string Write(Any* value, unsigned flags) {
   // The visitor lives inside the callback, so its Ref is gone before Written takes the text from
   // the writer.
   return Written([&](Lumarin::Writer* writer) {
      Ref<SerializationVisitor> visitor;
      CreateSoapSerializationVisitor(writer, GetVersion("version2"), nullptr, nullptr, flags, visitor);
      SerializeObj(value, visitor, 0);
   });
}

Frozen* NewFrozen() {
   Frozen* fault = new Frozen();
   fault->SetDegrees(-4);
   fault->SetMsg("cold");
   return fault;
}

// Stops right after "xsi:type=", so each expected text goes on with the quoted type name.
const std::string START =
   "<obj xmlns:xsd=\"http://www.w3.org/2001/XMLSchema\""
   " xmlns:xsi=\"http://www.w3.org/2001/XMLSchema-instance\" xmlns=\"urn:garden\""
   " versionId=\"2.0\" xsi:type=";

TEST(PrettyForm, OneLineForEachElement) {
   Ref<Bed> bed(new Bed());
   // Set before the picture but written after it: the order of the calls does not decide the order
   // of the elements.
   bed->SetOwner(NewKeeperRef("k"));
   bed->SetPicture(Uri("urn:x"));
   EXPECT_EQ(Write(bed, F_PRETTY), START + R"("Bed">
   <picture>urn:x</picture>
   <owner type="Keeper">k</owner>
</obj>
)");
   EXPECT_EQ(Write(bed, F_COMMENTS), Write(bed, 0)) << "remarks need lines";
}

TEST(PrettyForm, RemarksTellWhatIsOptionalAndWhereArraysAre) {
   Ref<Bed> bed(new Bed());
   bed->SetPicture(Uri("urn:x"));
   Ref<Park> park(new Park());
   park->SetBeds(NewDataArray<Bed>(bed.Get()));
   park->SetLastFrost(NewFrozen());
   park->SetNote(new Array<int>({1}));
   // Spaces and line breaks are compared too. The first "optional" belongs to the field beds, the
   // one after "array start" to the item. The field lastFrost gets no such remark.
   EXPECT_EQ(Write(park, F_PRETTY | F_COMMENTS), START + R"("Park">
   <!-- optional -->
   <!-- array start -->
   <!-- optional -->
   <beds>
      <!-- optional -->
      <picture>urn:x</picture>
   </beds>
   <!-- array end -->
   <lastFrost>   <fault xsi:type="Frozen">   <degrees>-4</degrees>
</fault>
<localizedMessage>cold</localizedMessage></lastFrost>
   <!-- optional -->
   <!-- array start -->
   <note xsi:type="kuv25:ArrayOfInt" xmlns:kuv25="urn:kuv25">   <!-- optional -->
   <kuv25:int xsi:type="xsd:int">1</kuv25:int>
</note>
   <!-- array end -->
</obj>
)");
}

TEST(PrettyForm, FaultAtTheTop) {
   Ref<Frozen> fault(NewFrozen());
   // Without F_WRAP_ROOT_FAULT the fault itself is the root and its message "cold" is not written.
   EXPECT_EQ(Write(fault, F_PRETTY), R"(<obj xmlns="urn:garden" xsi:type="Frozen">
   <degrees>-4</degrees>
</obj>
)");
   // Wrapped, the root becomes a LocalizedMethodFault with the fault as a child, which leaves room
   // for "cold" in localizedMessage.
   EXPECT_EQ(Write(fault, F_PRETTY | F_WRAP_ROOT_FAULT),
             START + R"("LocalizedMethodFault"><fault xsi:type="Frozen"><degrees>-4</degrees>
</fault>
<localizedMessage>cold</localizedMessage></obj>
)");
}

}  // namespace
}  // namespace Garden
