// The statistics of method validation, for whoever reckons with them by name.
import '#chatluong/assurance/core/mv-calc'
