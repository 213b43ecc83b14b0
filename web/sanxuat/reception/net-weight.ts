// In the forms of weighed trucks: the net weight is what a truck lost between its weighings, until somebody types another
// one, less water or bins.
import type { Form, FormField } from '#components/forms/modal-form'
import { round, showNumber } from '#utils/numbers'
import { mostNet } from './core/receipts'

type Weights = Partial<Record<'grossWeight' | 'tareWeight' | 'netWeight', number | null>>

const difference = ({ grossWeight, tareWeight }: Weights) =>
  grossWeight && tareWeight && grossWeight > tareWeight ? round(grossWeight - tareWeight, 2) : null

export function netWeight() {
  let reckoned: number | null = null
  const onChange = (_value: unknown, data: Weights, form: Form) => {
    if (data.netWeight && data.netWeight !== reckoned) return
    form.setValue('netWeight', (reckoned = difference(data)))
  }
  return {
    /** When the form opens; nothing for a new receipt. */
    begin(record: Weights = {}) {
      reckoned = record.netWeight === difference(record) ? (record.netWeight ?? null) : null
    },
    gross: { onChange },
    tare: {
      onChange,
      validate: (tare: number, { grossWeight }: Weights) =>
        tare < (grossWeight ?? 0) || !tare || 'Phải nhẹ hơn cân vào: hai ô có bị đổi chỗ?',
    },
    /** Water and bins are never most of a load: a digit may be missing. */
    doubt(data: Weights) {
      const [net, most] = [data.netWeight, difference(data)]
      return most && (net ?? 0) < most / 2
        ? `Khối lượng ròng ${showNumber(net ?? 0)} kg, mà cân vào trừ cân ra là ${showNumber(most)} kg`
        : ''
    },
    net: {
      validate: (net: number, data: Weights) => net <= mostNet(data) || 'Nặng hơn cân vào trừ cân ra',
    },
  } satisfies Record<string, Pick<FormField, 'onChange' | 'validate'> | ((record: Weights) => unknown)>
}
