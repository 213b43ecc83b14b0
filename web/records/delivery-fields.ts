// What delivery notes and suppliers' gardens may hold. Every page's start has their names, to forget them, and not this.
import type { Declaration } from './declaration'
import { DELIVERY_NOTES, type DeliveryNote } from './delivery-notes'
import { LATEX_DRC, LOAD_KG } from './rubber'
import { SUPPLIER_GARDENS, type SupplierGarden } from './supplier-gardens'

const reading = { is: 'number', min: 0 } as const
export const DELIVERY_FIELDS: Declaration<DeliveryNote> = {
  name: DELIVERY_NOTES,
  orderedBy: 'createdAt',
  holds: {
    tappingTime: { is: 'day', label: 'Ngày cạo', from: '2010-01-01', ahead: 0, usualPast: 60 },
    grossWeight: { ...LOAD_KG, label: 'Trọng lượng thô' },
    // Not tested is 0.
    drcPercent: { ...LATEX_DRC, min: 0 },
    dryWeight: { ...LOAD_KG, label: 'Quy khô', texts: true },
    phValue: { ...reading, label: 'pH', max: 14, usual: [4, 12] },
    nh3Percent: { ...reading, label: 'NH₃', unit: '%', max: 10 },
    vfa: { ...reading, label: 'VFA', max: 10 },
    status: { is: 'choice', label: 'Trạng thái', of: ['pending', 'in_transit', 'received'] },
  },
  rising: [['dryWeight', 'grossWeight']],
  lists: ['plotIds'],
}

export const GARDEN_FIELDS: Declaration<SupplierGarden> = {
  name: SUPPLIER_GARDENS,
  orderedBy: 'createdAt',
  holds: {
    area: { is: 'number', label: 'Diện tích', unit: 'ha', min: 0.001, max: 5000, usual: [0.05, 300] },
    eudrCertDate: { is: 'day', label: 'Ngày chứng nhận', from: '2015-01-01', ahead: 0 },
  },
}
