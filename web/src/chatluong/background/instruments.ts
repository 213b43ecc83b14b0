import '#chatluong/equipment/instruments'
import '#chatluong/frame/analysis-table'
