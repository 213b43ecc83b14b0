// How rubber is packed, and what stands on printed forms: every tab may ask.
import '#chatluong/catalogs/packing-types'
import '#chatluong/frame/form-templates'
