import '#diemdanh/report/report'
import '#diemdanh/review/decided'
import '#diemdanh/review/review'
