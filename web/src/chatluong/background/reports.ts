// Who tests, compiles and approves, and which lots are published: test sheets, the sample book and reports ask for it.
import '#chatluong/reports/approval'
import '#chatluong/reports/report-locks'
