// "Theo dõi tiến độ": the year's yield against the curve that it should follow.
export { view } from '#sanluong/tracking/tracking-tab'
