// The readings of a sheet in the order of time.

type MomentOf<Reading> = (reading: Reading) => string

export const readingsInOrder = <Reading>(readings: readonly Reading[], momentOf: MomentOf<Reading>) =>
  [...readings].sort((a, b) => (momentOf(a) < momentOf(b) ? -1 : Number(momentOf(a) > momentOf(b))))

/** Those that follow another one of the same moment: two devices did not know of each other, and one is wrong. */
export const doubledIn = <Reading>(readings: readonly Reading[], momentOf: MomentOf<Reading>) =>
  readingsInOrder(readings, momentOf).filter((one, at, all) => at && momentOf(all[at - 1]!) === momentOf(one))
