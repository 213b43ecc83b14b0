// The due-diligence statements that the page shares, and what a delivery instruction would declare now.
import { html } from 'lit-html'
import type { Instruction } from '#records/orders'
import { type FiledPlot, filedPlots, riskLooks, type Statement, STATEMENTS } from '#records/statements'
import type { TollPartner } from '#records/toll'
import { containerBook } from '#eudr/containers/container-store'
import {
  assessPlots,
  checklistOf,
  containersOf,
  declaredPlots,
  changesSinceDraft,
  goodsOf,
  netMass,
} from '#eudr/dds/core/statement'
import { EudrCompliance } from '#eudr/compliance'
import { sharedList } from '#eudr/shared-list'
import { lotBook, lotById } from '#eudr/lots/lot-store'
import { EudrSettings } from '#eudr/settings'
import { type SourcePlot, sourcePlots } from '#eudr/plots/source-plots'
import { instructionBook } from '#eudr/delivery/instruction-store'
import { isFiled } from '#eudr/settled'
import { EudrToll } from '#eudr/toll/toll'
import { orderBook } from '#eudr/orders/contract-store'
import { instantOf } from '#utils/dates'
import { FirestoreService } from '#utils/documents/firestore-service'
import type { Outline } from '#utils/map/geo'
import { modules } from '#utils/modules'

const madeAt = ({ createdAt }: Statement) => instantOf(createdAt)?.getTime() ?? 0
export const statementBook = sharedList<Statement>(STATEMENTS, { order: (one, other) => madeAt(other) - madeAt(one) })

export const statusOf = ({ status = 'draft' }: Pick<Statement, 'status'>) => status

/** Older statements without a level count as medium. */
export const riskBadge = (level: Statement['riskLevel'] = 'medium') =>
  html`<span class=${riskLooks[level] ?? riskLooks.medium}>${EudrCompliance.riskLabel(level)}</span>`

/** The statement's containers, as far as they are there and have a code. */
export const containersNow = (statement: Pick<Statement, 'diId' | 'orderId' | 'containerIds'>) =>
  containersOf(statement, containerBook.rows, orderBook.byId(statement.orderId)?.containerIds).filter(
    ({ containerCode }) => containerCode,
  )

/** What has become of the goods of a filed statement: before they were locked, packing and correcting went on. */
export function changesSinceFiled(statement: Statement): string[] {
  if (!isFiled(statement)) return []
  const packed = containersNow(statement)
  const { plotCodes } = declaredPlots(packed, lotById)
  const containerCount = statement.containerCount === undefined ? undefined : packed.length
  return changesSinceDraft(statement, { ...statement, containerCount, netMassKg: netMass(packed, lotById), plotCodes })
}

/** Where the plots of this partner lie, or of the company (''). */
export const countryOf = (owner: string): string =>
  (owner && EudrToll.getById(owner)?.country) || EudrSettings.get().country

export const noServerAnswer = 'Máy chủ không trả lời. Kiểm tra mạng rồi thử lại.'

/** Containers and lots as the server has them: a statement never rests on what this device happens to know. */
export async function readGoods() {
  const read = await Promise.all([
    containerBook.refresh(),
    lotBook.refresh(),
    modules.eudrIsPartner || EudrSettings.load(),
  ])
  const known = !!modules.eudrIsPartner || EudrSettings.isRead() // the company's settings are not for partners
  if (!read[0] || !read[1] || !known) throw new Error(noServerAnswer)
}

export interface Declaration extends Omit<Statement, 'id'> {
  /** Finished lots that say nothing about their gardens. */
  silentLots: string[]
}

/** What a statement about this instruction says, by today's containers, lots and plots. */
export async function declarationOf(instruction: Instruction): Promise<Declaration> {
  const order = orderBook.byId(instruction.orderId)
  const containers = containersNow({ diId: instruction.id })
  const { plotCodes, silent } = declaredPlots(containers, lotById)
  const tollPartnerId = order?.tollPartnerId ?? instruction.tollPartnerId ?? ''
  const find = await sourcePlots({ plotCodes, tollPartnerId })
  const { geoLocation, ...risk } = assessPlots(plotCodes, find, silent.length)
  const owners = plotCodes.flatMap((code) => find(code)?.owner ?? [])
  if (tollPartnerId || owners.some(Boolean)) await EudrToll.ensureLoaded()
  const partner: Partial<TollPartner> = EudrToll.getById(tollPartnerId) ?? {}
  const company = EudrSettings.get()
  // A partner files for itself: the company's name is not its own to give.
  const { operatorName, eori } = modules.eudrIsPartner
    ? { operatorName: partner.name ?? '', eori: partner.eori ?? '' }
    : company
  const netMassKg = netMass(containers, lotById)
  const countries = owners.map(countryOf)
  const goods = goodsOf({ instruction, order, partner, tollPartnerId, operator: company, countries })
  return {
    orderId: instruction.orderId ?? '',
    diId: instruction.id,
    containerCount: containers.length,
    tollPartnerId,
    plotCodes,
    ...risk,
    checklist: checklistOf({ operatorName, eori, netMassKg, ...goods, ...risk }, order, geoLocation),
    operatorName,
    eori,
    ...goods,
    netMassKg,
    silentLots: silent,
  }
}

/** The same for a draft. Undefined: it was made for a whole contract, as it used to be, or its instruction is gone. */
export async function declareAnew({ diId }: Statement): Promise<Omit<Statement, 'id'> | undefined> {
  await Promise.all([instructionBook.ensureLoaded(), orderBook.ensureLoaded(), readGoods()])
  const instruction = instructionBook.byId(diId)
  if (!instruction) return undefined
  const { silentLots: _, ...declared } = await declarationOf(instruction)
  return declared
}

/** The plots that a statement names: of a filed one as they were then, whatever has become of the garden. */
export async function plotsOf(statement: Statement): Promise<(code: string) => SourcePlot | undefined> {
  const draft = statusOf(statement) === 'draft'
  const filed = draft ? [] : await FirestoreService.getDocs(filedPlots(statement.id), { source: 'server' })
  if (!filed.length) return sourcePlots(statement)
  const plots = new Map(
    (filed as unknown as FiledPlot[]).map(({ named, outlines, tollPartnerId = '', ...plot }) => {
      const key = `${tollPartnerId}/${plot.id}`
      const outline = JSON.parse(outlines) as Outline[]
      return [named, { ...plot, key, owner: tollPartnerId, code: plot.code || plot.id, outlines: outline }]
    }),
  )
  return (code) => plots.get(code)
}
