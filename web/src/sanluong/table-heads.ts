import { publish } from '#utils/modules'

/** Heads of number columns stand over their numbers: each head takes the right or centred alignment of its column. */
export function alignTableHeads(root: ParentNode | null = document) {
  for (const table of root?.querySelectorAll('table') ?? []) {
    const heads = table.tHead?.rows[0]?.cells
    const cells = table.tBodies[0]?.rows[0]?.cells
    if (!heads || !cells) continue
    const sides = [...cells].map((cell) => cell.style.textAlign || getComputedStyle(cell).textAlign)
    sides.slice(0, heads.length).forEach((side, at) => {
      const wanted = side === 'end' ? 'right' : side
      const { style } = heads[at]!
      if ((wanted === 'right' || wanted === 'center') && style.textAlign !== wanted) style.textAlign = wanted
    })
  }
}

publish({ canhTieuDeBang: alignTableHeads })
