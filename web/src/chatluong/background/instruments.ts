import '#src/chatluong/equipment/instruments'
import '#src/chatluong/frame/analysis-table'
