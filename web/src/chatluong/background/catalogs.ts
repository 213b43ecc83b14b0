// How rubber is packed, and what stands on printed forms: every tab may ask.
import '#src/chatluong/catalogs/packing-types'
import '#src/chatluong/frame/form-templates'
