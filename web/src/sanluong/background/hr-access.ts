import '#sanluong/workforce/hr-access'
