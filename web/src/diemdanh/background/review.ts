import '#diemdanh/report/report'
import '#diemdanh/review/review'
