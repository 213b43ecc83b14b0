// "Tiền lương": what tappers and funds get for their rubber.
export { open, view } from '#sanluong/pay/pay-tab'
