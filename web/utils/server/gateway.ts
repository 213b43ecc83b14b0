// While the server is being updated, the proxy before it answers in its place: for the person that is no network.
const GATEWAY = [502, 503, 504]

export const isServerAway = ({ status }: Response) => GATEWAY.includes(status)
