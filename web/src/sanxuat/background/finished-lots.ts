// The finished-lot book, which lot cards and sheets of other tabs call by name.
import '#src/sanxuat/lots/module'
