// Deleting, which every list offers, also without a line.
import '#chatluong/trash/trash'
