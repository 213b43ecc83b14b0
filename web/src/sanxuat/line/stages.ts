// The tables of the line stages; each file plugs itself into the form. They are shown in this order.
import './rolling'
import './handover'
import '#src/sanxuat/packing/crate-plan'
