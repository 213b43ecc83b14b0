// Standards, rules and verdicts: sheets, summaries and reports ask for them.
import '#src/chatluong/standards'
import '#src/chatluong/decision-rules'
import '#src/chatluong/verdict'
import '#src/chatluong/grading/year'
