// Trolleys, dry rubber and bales of the tanks, which lot planning, simulators and the console call by name.
import '#src/sanxuat/balance/closing'
import '#src/sanxuat/balance/exits'
import '#src/sanxuat/balance/tanks'
import '#src/sanxuat/compartment/counts'
