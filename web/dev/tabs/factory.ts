import { html } from 'lit-html'
import { deliveryAge, limitsPanel, recordHead, teamColour, waitingTanks } from '#sanxuat/labels'
import { firstLotField, lotPlanTable } from '#sanxuat/lots/lot-plan'
import { SanxuatStages } from '#sanxuat/stages'
import { TCCSSpecs, TCCSValidator } from '#sanxuat/standards'
import { splitText, troughOptions } from '#sanxuat/rolling/trough-choices'

const plan = {
  topUps: [{ lot: { batchNM: '120' }, cur: 30, add: 50, newBales: 80 }],
  newLots: [
    { nm: 121, bales: 80 },
    { nm: 122, bales: 25 },
  ],
  cap: 80,
  perPkg: 20,
  pkgPerLot: 4,
  bw: 35,
  suffix: 'T',
}
const tank = { id: 'h1', batchCode: 'H03/02_19/07/26', tankNo: 3, product: 'SVR3L', totalWeight: 18450, avgDRC: 28.4 }
const limits = (stage: string) => TCCSSpecs.getForProduct('SVR3L')[stage]
const hoursAgo = (hours: number) => new Date(Date.now() - hours * 3_600_000)
const chip = { name: 'Ca 1', color: '#0068FF', bg: 'rgba(0,104,255,0.12)' }
const treatment = { paramDRCSau: 27.5, paramPHSauPL: 6.4, paramMeshLoc: 40 }

export const view = () =>
  html`<div class="k-bar align-items-center">
      ${[1, 8.5, 11].map((hours) => deliveryAge({ productType: 'svr', tappingTime: hoursAgo(hours) }))}
      ${['Veloa', 'Đội 9', ''].map((team) => html`<b style="color:${teamColour(team)}">${team || '—'}</b>`)}
      <select class="form-select w-auto" aria-label="Mương">
        ${troughOptions([3, 1, 2])}
      </select>
      <span>${splitText(1000, 142.9, 7, 30)}</span>
    </div>
    ${recordHead({ id: 'r', recordCode: 'MN1-SX1-20260214' }, chip, 'canmu')}
    ${waitingTanks([tank], 'xulymu', limits('xulymu'), SanxuatStages.getFieldsForStage('xulymu', 'SVR3L').slice(6, 16))}
    <div>${TCCSValidator.getTCCSSummary({ product: 'SVR3L', processStage: 'xulymu', techParams: treatment })}</div>
    ${limitsPanel('taodong', limits('taodong'), [])}
    ${limitsPanel('canmu', limits('canmu'), SanxuatStages.getFieldsForStage('canmu'))} ${lotPlanTable(plan)}
    ${firstLotField('start', '120', plan, [120], () => {})}`
