// How wide the screen is, for those who draw views; these themselves ask `narrow`.
interface Screen {
  readonly matches: boolean
  addEventListener?: MediaQueryList['addEventListener']
}

/** None where only rules run. */
export const upTo = (width: string): Screen => globalThis.matchMedia?.(`(max-width: ${width})`) ?? { matches: false }

export const phone = upTo('767.98px')
