# For scripts that do a few long things: one calm line for each, and its whole output only when it fails.
#
#    step "Building" cmake --build --preset native
#
# STEP_VERBOSE=1 shows all output as it comes. STEP_LOG is where the last step's output went.

STEP_LOG=$(mktemp)
trap 'rm -f "$STEP_LOG"' EXIT

step() {
   local title=$1 start=$SECONDS status=0
   shift
   if [ "${STEP_VERBOSE:-}" ]; then
      echo "== $title"
      "$@" 2>&1 | tee "$STEP_LOG" || status=$?
      return $status
   fi
   printf '%s ... ' "$title"
   "$@" >"$STEP_LOG" 2>&1 || status=$?
   if [ $status = 0 ]; then
      echo "done ($((SECONDS - start)) s)"
   else
      echo "FAILED"
      cat "$STEP_LOG"
   fi
   return $status
}
