// Standards, rules and verdicts: sheets, summaries and reports ask for them.
import '#src/chatluong/catalogs/test-methods'
import '#src/chatluong/verdicts/standards'
import '#src/chatluong/verdicts/decision-rules'
import '#src/chatluong/verdicts/verdict'
import '#src/chatluong/verdicts/verdict-year'
