import '#sanluong/alerts/alerts'
import '#sanluong/alerts/alert-badges'
