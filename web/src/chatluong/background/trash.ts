// Deleting, which every list offers, also without a network.
import '#chatluong/trash/trash'
