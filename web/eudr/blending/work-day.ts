// The day whose tanks the board shows.

/** Empty: all days. */
export let workDate = ''
export const setWorkDate = (day: string) => void (workDate = day)
