// Who tests, compiles and approves: test sheets and reports ask for it.
import '#src/chatluong/approval'
