// A window's own thread: makes the window, and works off its messages and the main thread's orders until it is closed.
import { parentPort, receiveMessageOnPort, workerData } from 'node:worker_threads'
import { loadKoffi } from './native.ts'
import { loadWindows, WM } from './user32.ts'
import { SHARED, type ThreadData } from './window-thread.ts'

const GWLP_WNDPROC = -4
const WS_POPUP = 0x80000000
const MESSAGE_BYTES = 48

const { title, shared }: ThreadData = workerData
const port = parentPort!
const user32 = loadWindows()

export interface WindowBehaviour<Order> {
  onOrder(order: Order): void
  /** Without an answer Windows does what it usually does. */
  onMessage(message: number, wParam: number, lParam: number): number | undefined
  onClose?(): void
}

export const tellMainThread = <News>(news: News) => port.postMessage(news)
export const waitForExit = (limitMs: number) => void Atomics.wait(shared, SHARED.exiting, 0, limitMs)

export function runWindow<Order>(extendedStyle: number, behave: (window: number) => WindowBehaviour<Order>) {
  let behaviour: WindowBehaviour<Order> | undefined
  const isClosing = () => Atomics.load(shared, SHARED.closing) === 1

  function takeOrders() {
    if (isClosing()) return void user32.EndMenu()
    for (let next = receiveMessageOnPort(port); next; next = receiveMessageOnPort(port))
      behaviour?.onOrder(next.message)
  }

  function procedure(window: number, message: number, wParam: number | bigint, lParam: number | bigint) {
    if (message === WM.ORDERS) takeOrders()
    if (message === WM.ORDERS || message === WM.CLOSE) return 0
    const answer = behaviour?.onMessage(message, Number(wParam), Number(lParam))
    return answer ?? user32.DefWindowProcW(window, message, wParam, lParam)
  }

  const window = createWindow(extendedStyle, procedure)
  try {
    behaviour = behave(window)
    Atomics.store(shared, SHARED.window, window)
    port.postMessage(null)
    takeOrders()
    const message = Buffer.alloc(MESSAGE_BYTES)
    while (!isClosing() && user32.GetMessageW(message, 0, 0, 0) > 0) user32.DispatchMessageW(message)
  } finally {
    Atomics.store(shared, SHARED.window, 0)
    behaviour?.onClose?.()
    user32.DestroyWindow(window)
    Atomics.store(shared, SHARED.ended, 1)
    Atomics.notify(shared, SHARED.ended)
  }
}

/** A class of our own would outlive the thread of its procedure. So it has one of the system's, and the procedure is replaced. */
function createWindow(extendedStyle: number, procedure: (...message: [number, number, number, number]) => unknown) {
  const koffi = loadKoffi()
  const type = koffi.proto('intptr_t __stdcall WindowProcedure(intptr_t, uint32, uintptr_t, intptr_t)')
  const window = user32.CreateWindowExW(extendedStyle, 'Static', title, WS_POPUP, 0, 0, 0, 0, 0, 0, 0, 0)
  if (!window) throw new Error('系统没有给出窗口')
  user32.SetWindowLongPtrW(window, GWLP_WNDPROC, koffi.register(procedure, koffi.pointer(type)))
  return window
}
