// The gardens behind the factory's latex, and the change log of what is written to traceability records.
import '#eudr/audit'
import '#eudr/compliance'
import '#eudr/plots'
