// The finished-lot book, which lot cards and sheets of other tabs call by name.
import '#sanxuat/lots/lot-book-module'
