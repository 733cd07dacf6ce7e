import { expect, test } from 'vitest'
import { createSecretMask, secretsAmong } from '../../../src/services/mcp/client/secret-mask.ts'

test("what a server says keeps the user's own address and places, and loses his keys", () => {
  const shown = {
    EMAIL_USER: 'anna@firm.example',
    JIRA_EMAIL: 'annamariahuber1984@firm.example',
    IMAP_HOST: 'imap.firm.example',
    CONFLUENCE_URL: 'https://firm.example/wiki',
    SPREADSHEET_ID: '1BxiMVs0XRA5nFMdKvBdBZjgmUUqptlbs74OgvE2upms',
    GIT_AUTHOR_NAME: 'Anna Huber',
    MAX_TOKENS: '100000',
    SMTP_AUTH_USER: 'anna@firm.example',
    GOOGLE_CLOUD_PROJECT: 'fluent-horizon-412309',
    DB_USER: 'postgres',
    DB_PASSWORD: 'postgres',
  }
  const hidden = {
    EMAIL_PASS: 'summer@2024',
    JIRA_API_TOKEN: 'abcdef',
    AUTHORIZATION: 'Bearer',
    AWS_ACCESS_KEY_ID: 'AKIAEXAMPLE',
    NOTION_INTEGRATION: 'ntn_4f8a9c2e7b1d6035',
    STORE: 'mysql://anna:winter@db.example/shop',
    MYSQL_DSN: 'anna:winter@tcp(127.0.0.1:3306)/shop',
    DB: 'Server=db;User=sa;Password=winter',
    HOOK: 'https://hooks.example/services/T01/B7x9Kq2LmP4vRt8Zw3',
  }
  const { inText } = createSecretMask(secretsAmong({ ...shown, ...hidden }))
  const draft = Object.values(shown).join('\n')
  expect(inText(draft)).toBe(draft)
  expect(inText(Object.values(hidden).join('\n'))).toBe(Object.values(hidden).fill('***').join('\n'))
})
