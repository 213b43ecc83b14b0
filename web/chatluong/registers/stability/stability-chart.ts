// A control sheet as a chart: the readings between the lines of the sample.
import { chart, type ChartConfig } from '#components/pictures/chart'
import type { ControlSheet } from '#records/laboratory-registers'
import { controlLimits, judgedControls, showValue } from '#chatluong/registers/stability/core/stability-rules'
import { deviceLabel } from '#chatluong/next-steps/next-steps-shared'
import { showShortDay } from '#utils/dates'

export const CHART_ID = 'odBieuDo'
/**
 * A reading without a verdict gets the same blue as a good one, because a sample without limits
 * gives no ground for an alarm colour.
 */
const colours = { '': '#2563eb', dat: '#2563eb', canhbao: '#d97706', khongdat: '#dc2626' }

function trend(sheet: ControlSheet): ChartConfig {
  const { ts } = sheet
  const readings = judgedControls(sheet)
  const limits = controlLimits(ts)
  // A limit is drawn as a data set that repeats one value for each reading, so it runs level
  // across the same labels as the readings. Its points have radius 0, which leaves a plain line.
  const line = (text: string, value: number, borderColor: string, borderDash?: number[]) => ({
    label: `${text} ${showValue(value, ts)}`,
    data: readings.map(() => value),
    borderColor,
    borderDash,
    borderWidth: 1.5,
    pointRadius: 0,
  })
  // One colour for each reading, in the order of judgedControls, so it must stay parallel to the
  // labels and data built from the same array. With mean 50 and S 2, a 53 is amber and a 55 red.
  const points = readings.map(({ kl }) => colours[kl.ma])
  return {
    type: 'line',
    data: {
      labels: readings.map(({ d }) => showShortDay(d.ngay)),
      datasets: [
        {
          label: ts.chiTieuTen || 'Giá trị',
          data: readings.map(({ d }) => d.giaTri),
          borderColor: colours.dat,
          borderWidth: 2,
          pointRadius: 4,
          pointBackgroundColor: points,
          pointBorderColor: points,
        },
        ...(limits
          ? [
              line('Mean', limits.mean, '#15803d'),
              line('+SD', limits.high, '#d97706', [6, 4]),
              line('−SD', limits.low, '#d97706', [6, 4]),
              line('Max', limits.max, '#dc2626', [2, 3]),
              line('Min', limits.min, '#dc2626', [2, 3]),
            ]
          : []),
      ],
    },
    options: { maintainAspectRatio: false, plugins: { legend: { labels: { boxWidth: 14 } } } },
  }
}

/**
 * The configuration is built once, outside body, so repeated drawing reuses one object and shows
 * the sheet as it was at this call.
 */
export const controlChart = (sheet: ControlSheet) => {
  const config = trend(sheet)
  return {
    title: `${deviceLabel(sheet.thietBiId)} — ${sheet.maPhieu}`,
    body: () => chart(config, { id: CHART_ID, label: `Độ ổn định, phiếu ${sheet.maPhieu}`, height: '24rem' }),
  }
}
