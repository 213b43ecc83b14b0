// Standards, rules and verdicts: sheets, summaries and reports ask for them.
import '#chatluong/catalogs/test-methods'
import '#chatluong/verdicts/standards'
import '#chatluong/verdicts/decision-rules'
import '#chatluong/verdicts/verdict'
import '#chatluong/verdicts/verdict-year'
