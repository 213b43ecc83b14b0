import '#diemdanh/enrolment/cloud'
import '#diemdanh/enrolment/enrol'
