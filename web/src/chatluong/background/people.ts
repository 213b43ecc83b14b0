// People, their rights, and the factories: every tab asks for them.
import '#src/chatluong/organisation'
import '#src/chatluong/staff'
