// Batches, line records and shift plans, which the tabs and the tank board call by name.
import '#sanxuat/batch-processor'
import '#sanxuat/compartment-balance'
import '#sanxuat/line-record-processor'
import '#sanxuat/shift-plans'
