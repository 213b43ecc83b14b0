// The gardens behind the factory's latex, its trucks and tanks, and the change log of what is written to them.
import '#eudr/audit'
import '#eudr/blending'
import '#eudr/compliance'
import '#eudr/factories'
import '#eudr/plots'
import '#eudr/toll'
import '#eudr/trucks'
import '#eudr/wex'
