// The phone app, where the page runs inside it. It may lack any of its operations, and a browser has none.

export interface PhoneApp {
  pageReady(): void
  reconnect(): void
  changeComputer(): void
  checkForUpdates(): void
  notify(title: string, body: string): void
  /** Answers through `__zolvarCameraResult`. */
  capturePhoto(id: string, facing: string, maxEdge: number): void
}

export const phoneApp = (): Partial<PhoneApp> => Reflect.get(window, 'ZolvarApp') ?? {}

/** Whether the app has taken over. */
export function askApp<Name extends keyof PhoneApp>(name: Name, ...values: Parameters<PhoneApp[Name]>): boolean {
  const app = phoneApp()
  const operation = app[name]
  try {
    if (operation) Reflect.apply(operation, app, values)
    return operation !== undefined
  } catch {
    return false
  }
}
