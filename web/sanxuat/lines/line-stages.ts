// The tables of the line stages; each file plugs itself into the form. They are shown in this order.
import './line-rolling'
import '#sanxuat/crumbing/crumbing-section'
import './line-handover'
import '#sanxuat/drying/drying-section'
import '#sanxuat/packing/crate-plan'
