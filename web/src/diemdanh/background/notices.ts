import '#diemdanh/notices/notices'
