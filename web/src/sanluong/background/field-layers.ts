// What lies on the garden map beside the lots, and the fields by which they are coloured.
import '#sanluong/cameras/cameras'
import '#sanluong/lots/lot-schema'
import '#sanluong/reception-places/reception-places'
import '#sanluong/satellite/satellite'
import '#sanluong/transport/vehicle-routes'
