// The register of measuring equipment: its devices are chosen in many records.
import '#chatluong/equipment/equipment'
