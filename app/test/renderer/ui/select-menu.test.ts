// @vitest-environment happy-dom
import { expect, test, vi } from 'vitest'
import { ensureSelectMenu } from '../../../src/renderer/ui/select-menu.ts'

/**
 * The first item is disabled so that stepping has something to pass over, and the markup in the
 * second label must come out as plain text.
 */
const options = [
  { key: 'a', label: 'A', disabled: true },
  { key: 'b', label: '<b>B</b>' },
  { key: 'c', label: 'C' },
]

/** The trigger lies at `box`, in a viewport of 1024 by 768. */
function mount(id: string, box = new DOMRect(100, 100, 200, 30)) {
  document.body.append(Object.assign(document.createElement('div'), { id }))
  const onPick = vi.fn()
  const menu = ensureSelectMenu(id, { options, placeholder: 'choose', onPick })!
  const trigger = menu.root.querySelector('button')!
  // happy-dom computes no layout, so the test supplies the box from which the menu works out its
  // place.
  trigger.getBoundingClientRect = () => box
  function press(...keys: string[]) {
    for (const key of keys) trigger.dispatchEvent(new KeyboardEvent('keydown', { key, bubbles: true }))
    return menu.list.querySelector('.active')?.textContent
  }
  return { menu, trigger, onPick, press }
}

test('the keys step over disabled items and around the ends, and only a pick is reported', () => {
  const { menu, trigger, onPick, press } = mount('keys')
  // With no value chosen, the first ArrowDown just opens the list and marks nothing.
  expect([trigger.textContent, press('ArrowDown')]).toEqual(['choose', undefined])
  // Down passes the disabled A and lands on B, and up from there wraps around to C. Home does
  // reach A, but Enter does not pick it, so the list stays open.
  expect([press('ArrowDown'), press('ArrowUp'), press('Home', 'Enter')]).toEqual(['<b>B</b>', 'C', 'A'])
  expect(menu.isOpen()).toBe(true)
  press('End', ' ')
  expect([menu.isOpen(), trigger.textContent, menu.list.parentElement]).toEqual([false, 'C', menu.root])
  menu.setValue('b')
  expect(press('Enter')).toBe('<b>B</b>')
  // Setting a value from code is not reported. The one call comes from picking C with the space
  // key.
  expect(onPick.mock.calls).toEqual([['c', options[2]]])
  menu.setOptions([])
  expect([trigger.disabled, menu.list.textContent]).toEqual([true, '暂无可选项'])
})

test('one list is open at a time, inside the viewport, until a press elsewhere', () => {
  const [first, corner] = [mount('first'), mount('corner', new DOMRect(960, 718, 60, 30))]
  vi.spyOn(corner.menu.list, 'scrollHeight', 'get').mockReturnValue(384)
  first.trigger.click()
  corner.trigger.click()
  expect([first.menu.isOpen(), corner.menu.list.parentElement?.id]).toEqual([false, 'select-menu-layer'])
  // The trigger is 60 wide at 960, 718. The list is 120 wide and ends 8 before the right edge:
  // 1024 - 120 - 8 = 896. There is no room below, so it lies 4 above the trigger: 718 - 320 - 4 =
  // 394.
  expect(corner.menu.list.style.cssText).toBe('width: 120px; left: 896px; max-height: 320px; top: 394px;')
  const stillOpenAfterPressOn = (element: Element) =>
    element.dispatchEvent(new MouseEvent('mousedown', { bubbles: true })) && corner.menu.isOpen()
  expect([corner.menu.list, document.body].map(stillOpenAfterPressOn)).toEqual([true, false])
  expect([ensureSelectMenu('corner'), ensureSelectMenu('absent')]).toEqual([corner.menu, null])
})
