// How rubber is packed, and what stands on printed forms: every tab may ask.
import '#src/chatluong/packing-types'
import '#src/chatluong/form-templates'
