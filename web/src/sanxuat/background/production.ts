// Batches, line records and shift plans, which the tabs and the tank board call by name.
import '#sanxuat/batches/batch-processor'
import '#sanxuat/compartments/compartment-balance'
import '#sanxuat/lines/line-record-processor'
import '#sanxuat/shifts/shift-plans'
