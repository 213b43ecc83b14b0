// The network as the browser knows it; some browsers tell nothing.

interface Connection {
  effectiveType?: string
  downlink?: number
  rtt?: number
  saveData?: boolean
}

export function connection(): Connection | null {
  const { connection: found } = navigator as Navigator & { connection?: Connection }
  if (!found) return null
  const { effectiveType, downlink, rtt, saveData } = found // its members are no fields of its own: JSON would be empty
  return { effectiveType, downlink, rtt, saveData }
}
