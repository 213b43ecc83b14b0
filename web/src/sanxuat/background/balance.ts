// Trolleys, dry rubber and bales of the tanks, which lot planning, simulators and the console call by name.
import '#sanxuat/bales/bale-closing'
import '#sanxuat/bales/trolley-exits'
import '#sanxuat/bales/day-tanks'
import '#sanxuat/compartments/compartment-counts'
