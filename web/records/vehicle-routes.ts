// The ways of the latex vehicles on one day, as the drivers' application recorded them.

export interface RoutePoint {
  lat: number
  lng: number
  /** Milliseconds since 1970; some devices leave it out. */
  t?: number
}

export interface VehicleRoute {
  /** Account of the driver. */
  uid: string
  ten: string
  /** Times of the first and the last point. */
  dau: number
  cuoi: number
  soDiem: number
  /** In the order of time. */
  diem: RoutePoint[]
}
