// The charts of the overview.
import { chartNgay, detailCharts } from '#nhienlieu/station/charts'

export const view = () => [chartNgay(), detailCharts()]
