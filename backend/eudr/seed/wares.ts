// Buyers, contracts and the delivery instructions of the sample company.
import { BUYERS, type Buyer, type Instruction, INSTRUCTIONS, type Order, ORDERS } from '#records/orders'
import { balesPerContainer, containerCount } from '#eudr/containers/core/container-plan'
import { addDays, today } from '#utils/dates'
import type { SampleRecords } from '#backend/seed/index'

/**
 * Taken once when the module is loaded, so all records here carry the same moment.
 */
const stamps = { createdAt: new Date(), updatedAt: new Date(), createdBy: 'mẫu' }

/**
 * Contracts point to a buyer by position, and the position also makes the key: the first one is
 * stored as khach-1. A new buyer belongs at the end.
 */
const buyers: Omit<Buyer, 'id'>[] = [
  { name: 'Rheingummi Handels GmbH', country: 'Đức', eori: 'DE482913507261845', address: 'Hamburg', port: 'Hamburg' },
  { name: 'Caoutchouc du Rhône SAS', country: 'Pháp', eori: 'FR73920418500027', address: 'Lyon', port: 'Marseille' },
  { name: 'Công ty Lốp xe Bình Tân', country: 'Việt Nam', address: 'TP. Hồ Chí Minh', port: 'Cát Lái' },
]

/**
 * The position makes the ids here, too. The sample containers are packed for the first contract,
 * as hop-dong-1 and chi-thi-1, so it has to stay first.
 */
const contracts = [
  { buyer: 0, channel: 'eudr', product: 'SVR3L', tons: 60, factory: 'A1', ago: 20 },
  { buyer: 1, channel: 'eudr', product: 'SVRCV60', tons: 40, factory: 'A1', ago: 12 },
  { buyer: 2, channel: 'standard', product: 'SVR10', tons: 100, factory: 'A4', ago: 6 },
]

export function sample(): SampleRecords {
  const records: SampleRecords = {}
  for (const [at, buyer] of buyers.entries())
    records[`${BUYERS}/khach-${at + 1}`] = { tollPartnerId: '', ...buyer, ...stamps }
  for (const [at, { buyer, channel, product, tons, factory, ago }] of contracts.entries()) {
    // A buyer outside the EU may have no EORI number; the order then stores an empty text.
    const { name, country = '', eori = '' } = buyers[buyer]!
    const contractDate = addDays(today(), -ago)
    // Two weeks after the contract: one signed 20 days ago was due six days ago, one signed 6 days
    // ago is due in eight days.
    const deliveryDate = addDays(today(), 14 - ago)
    const orderCode = `${channel === 'eudr' ? 'HD-EU' : 'HD-TH'}-${contractDate.slice(2).replaceAll('-', '')}-MAU`
    // Contract and instruction must agree on these fields, so both take them from here.
    const shared = { product, tons, deliveryDate, channel, origin: 'company' as const, tollPartnerId: '' }
    const order: Omit<Order, 'id'> = {
      ...shared,
      orderCode,
      contractDate,
      buyerName: name,
      buyerCountry: country,
      buyerEori: eori,
      hsCode: '4001.22',
      baleTypeId: 'b3333',
      baleTypeName: 'B33 (33,33 kg/bành)',
      status: 'pending',
      documents: [],
      containerIds: [],
    }
    const [baleWeight, contTons] = [33.33, 20]
    // 60 tons are 60,000 / 33.33 = 1800.18, hence 1,800 bales.
    const bales = Math.round((tons * 1000) / baleWeight)
    const balesPerCont = balesPerContainer(contTons, baleWeight)
    // The code holds only year and month, so a single hyphen has to go; the number at the end
    // keeps two instructions of one month apart.
    const instruction: Omit<Instruction, 'id'> = {
      ...shared,
      diCode: `${channel === 'eudr' ? 'CT' : 'CTT'}${contractDate.slice(2, 7).replace('-', '')}-MAU${at + 1}`,
      orderId: `hop-dong-${at + 1}`,
      orderCode,
      buyerName: name,
      factory,
      quantity: tons * 1000,
      baleWeight,
      bales,
      baleTypeId: 'b3333',
      baleTypeName: 'Bành 33,33 kg',
      contTons,
      balesPerCont,
      soCont: containerCount(bales, balesPerCont),
      status: 'new',
    }
    records[`${ORDERS}/hop-dong-${at + 1}`] = { ...order, ...stamps }
    records[`${INSTRUCTIONS}/chi-thi-${at + 1}`] = { ...instruction, ...stamps }
  }
  return records
}
