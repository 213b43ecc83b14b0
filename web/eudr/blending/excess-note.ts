// What a tank says of a truck that has brought less than the tanks hold of it.
import { html, nothing } from 'lit-html'
import type { Tank } from '#records/blending'
import { showNumber } from '#utils/numbers'

export const excessNote = ({ allocations }: Pick<Tank, 'allocations'>) =>
  allocations?.map(({ soXe, excessKg }) =>
    excessKg
      ? html`<div class="k-st warn text-wrap">
          Xe ${soXe} cân lại: đã chia quá ${showNumber(excessKg)} kg, sửa lại số kg
        </div>`
      : nothing,
  )
