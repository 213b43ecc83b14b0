// The tables of the line stages; each file plugs itself into the form. They are shown in this order.
import './rolling'
import '#src/sanxuat/drying/filling'
import './handover'
import '#src/sanxuat/drying/section'
import '#src/sanxuat/packing/crate-plan'
