import '#sanluong/alerts'
import '#src/sanluong/alerts/badges'
