// The look of the two badges at the top: can the page work without a network, and does it know faces?

export const badgeLooks = {
  none: 'face-id-badge badge text-bg-light',
  ready: 'face-id-badge face-id-ready badge text-bg-success',
  loading: 'face-id-badge face-id-loading badge text-bg-warning',
  error: 'face-id-badge face-id-error badge text-bg-danger',
}
