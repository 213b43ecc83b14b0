// What lies on the garden map beside the lots, and the fields by which they are coloured.
import '#sanluong/cameras'
import '#sanluong/lot-schema'
import '#sanluong/reception-places'
import '#sanluong/satellite'
import '#sanluong/vehicle-routes'
