// How a phone is paired with this computer.
import { push, request } from '../channel.ts'

export interface MobileInfo {
  host: string
  port: number
  token: string
  urls: string[]
  /** Empty on a machine without a local network, and so is the picture. */
  primaryUrl: string
  qrDataUrl: string
}

export const MOBILE_CHANNELS = {
  getMobileInfo: request<void, MobileInfo>()('mobile:get-info'),
  isPhonePaired: request<void, boolean>()('mobile:is-paired'),
  /** Whether any is connected, each time that one comes or goes. */
  onPhonePaired: push<boolean>()('mobile:paired'),
}
