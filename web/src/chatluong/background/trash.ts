// Deleting, which every list offers, also without a line.
import '#src/chatluong/trash/trash'
