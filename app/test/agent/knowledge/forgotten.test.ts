import { expect, test } from 'vitest'
import { withoutForgotten } from '../../../src/agent/knowledge/forgotten.ts'
import type { InvokeRpc } from '../../../src/gateway/methods.ts'

test.for([
  ['The cat of the user is called Tom', 'The cat of the user is named Tom.', 'The cat of the user is called Jerry'],
  [
    'The staging server listens on port 3000',
    'the staging server listens on Port 3000',
    'The staging server listens on port 4000',
  ],
  ['项目部署服务器地址是 10.0.0.5', '项目的部署服务器地址是 10.0.0.5。', '项目部署服务器地址是 10.0.0.8'],
  ['用户偏好用 npm 安装依赖', '用户偏好使用 npm 安装依赖', '用户偏好用 pnpm 安装依赖'],
] as const)(
  'what was forgotten as “%s” stays so, and what puts it right is learned',
  async ([known, again, corrected]) => {
    const invokeRpc = (async () => [known]) as unknown as InvokeRpc
    const facts = [again, corrected].map((content) => ({ content }))
    expect(await withoutForgotten(invokeRpc, facts)).toEqual([{ content: corrected }])
  },
)
