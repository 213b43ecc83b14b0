import '#diemdanh/report/screen'
import '#diemdanh/review/decided'
import '#diemdanh/review/review'
