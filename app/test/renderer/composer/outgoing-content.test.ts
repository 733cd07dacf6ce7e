// @vitest-environment happy-dom
import { expect, test } from 'vitest'
import { processAttachmentsForSend } from '../../../src/renderer/composer/attachments/outgoing-content.ts'

/**
 * The bytes FF D8 FF open a JPEG file, so an attachment named a.png that carries this data shows
 * whether the type comes from the content or from the name.
 */
const JPEG = btoa('\xff\xd8\xff\xe0 and the rest of a picture')
const picture = (name: string, fields: object) => ({
  originalName: name,
  path: `/library/${name}`,
  size: 30,
  ...fields,
})

test('pictures that cannot go are named to the model and the user, and the others go with their real type', async () => {
  // The toasts are read back from the body at the end, so their stack must stand there before the
  // call.
  document.body.innerHTML = '<div id="agent-toast-stack"></div>'
  const { content, textForStorage } = await processAttachmentsForSend('look', [
    picture('huge.png', { size: 60 * 1024 * 1024 }),
    picture('x.bmp', { _base64: btoa('BM and the rest of a picture') }),
    picture('lost.gif', { path: '' }),
    picture('a.png', { _pasteBase64: JPEG }),
    picture('notes.pdf', { size: 12001 }),
    picture('scan.TIF', { size: 12001 }),
  ])
  // The order of the lines counts. x.bmp has two, its label and then the refusal, while notes.pdf
  // and scan.TIF go to the file list below the user's words.
  expect(textForStorage.split('\n')).toEqual([
    expect.stringMatching(/^\[附件图 \/library\/huge\.png: 超过 \d+MB，未随消息发送\]$/),
    '[附件图 1/4: /library/x.bmp]',
    '[附件图 1/4: /library/x.bmp 格式不受模型接口支持，未随消息发送]',
    '[附件图 2/4: lost.gif]',
    '（读取失败: 附件路径无效）',
    '[附件图 3/4: /library/a.png]',
    '（重新查看某张图：fs_read_file 设 encoding=base64）',
    'look',
    '',
    '【用户附件】',
    '- notes.pdf (12001 bytes)',
    '  路径: /library/notes.pdf',
    '- scan.TIF (12001 bytes)',
    '  路径: /library/scan.TIF',
    expect.stringContaining('附件都是副本'),
  ])
  // Only a.png is left as a picture, sent as image/jpeg despite its name. The model's text is the
  // very string that is stored.
  expect(content).toEqual([
    { type: 'text', text: textForStorage },
    { type: 'image_url', image_url: { url: `data:image/jpeg;base64,${JPEG}` } },
  ])
  expect(document.body.textContent).toMatch(/huge\.png 超过.*x\.bmp 格式不受支持，请另存为 JPG.*lost\.gif 读取失败/)

  // Else the model renames the copies, and the user finds his photos as they were.
  expect(
    (await processAttachmentsForSend('rename it', [picture('a.png', { _pasteBase64: JPEG })])).textForStorage,
  ).toMatch(/附件都是副本.*要改原件/)
})
