// The tables of the line stages; each file plugs itself into the form.
import './rolling'
import '#src/sanxuat/packing/crate-plan'
