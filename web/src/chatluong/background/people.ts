// People, their rights, and the factories: every tab asks for them.
import '#src/chatluong/frame/organisation'
import '#src/chatluong/people/staff'
