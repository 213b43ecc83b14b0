import '#src/chatluong/instruments'
import '#src/chatluong/analysis-table'
