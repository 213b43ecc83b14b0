/** Apart from each other, and dark enough for bars and slices on white. */
export const CONTRAST_COLOURS =
  '#1b7f49 #2f6fb7 #c77700 #8a4fb0 #b23a48 #0b8a7a #d9480f #5b6b62 #c2255c #4c6ef5 #66800b #0c8599 #9a6324 #e03131 #7048e8 #2b8a3e #a61e4d #364fc7'.split(
    ' ',
  )
