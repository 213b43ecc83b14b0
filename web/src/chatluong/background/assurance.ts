// The statistics of method validation, for whoever reckons with them by name.
import '#src/chatluong/assurance/core/mv-calc'
