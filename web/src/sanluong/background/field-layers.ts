// What lies on the garden map beside the lots.
import '#sanluong/cameras'
import '#sanluong/reception-places'
import '#sanluong/satellite'
import '#sanluong/vehicle-routes'
