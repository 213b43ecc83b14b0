// Who tests, compiles and approves, and which lots are published: test sheets, the sample book and reports ask for it.
import '#src/chatluong/approval'
import '#src/chatluong/reports/locks'
