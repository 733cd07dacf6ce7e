// What a system offers for turning a camera. Pan and tilt are degrees; zoom is on the device's own scale.

export const AXES = ['pan', 'tilt', 'zoom'] as const
export type Axis = (typeof AXES)[number]
export type ByAxis<T> = Partial<Record<Axis, T>>

export interface AxisRange {
  min: number
  max: number
  step: number
  default: number
}

/** Of the axes that the camera has. */
export interface PtzSnapshot {
  position: ByAxis<number>
  ranges: ByAxis<AxisRange>
}

export interface PtzSession extends Disposable {
  readAll(): Promise<PtzSnapshot>
  write(values: ByAxis<number>): Promise<void>
}

export interface PtzTransport {
  label: string
  /** `ptz`: those that may be able to turn. */
  listDevices(): Promise<{ all: string[]; ptz: string[] }>
  /** May throw NO_DEVICE or NO_PTZ. */
  open(device: string): Promise<PtzSession>
}

/** In the order in which they were put in. */
export const axisEntries = <T>(values: ByAxis<T>) => Object.entries(values) as [Axis, T][]
