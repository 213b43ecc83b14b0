// People, their rights, and the factories: every tab asks for them.
import '#chatluong/frame/organisation'
import '#chatluong/people/staff'
