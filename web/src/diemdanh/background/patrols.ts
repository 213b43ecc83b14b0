import '#diemdanh/patrols/scan'
