// Who tests, compiles and approves, and which lots are published: test sheets, the sample book and reports ask for it.
import '#src/chatluong/reports/approval'
import '#src/chatluong/reports/report-locks'
