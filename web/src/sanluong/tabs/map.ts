// "Bản đồ vườn cây", with what lies on the map beside the lots.
export { view } from '#sanluong/map/map-tab'
export { openMap as open } from '#src/sanluong/garden'
