// "Dự báo & Tác động": the yield of the coming years while planning takes lot after lot.
import '#sanluong/planning/planning'
import '#sanluong/tracking/tracking'

export { view } from '#sanluong/forecast/forecast-tab'
