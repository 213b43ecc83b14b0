import '#diemdanh/guard/callbacks'
import '#diemdanh/guard/events'
import '#diemdanh/guard/sharing'
