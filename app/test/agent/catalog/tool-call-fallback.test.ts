/*
 * Exercises the reading of tool calls that a model wrote into its reply text instead of sending
 * them as structured calls. One table checks which calls come out of DSML, function, parameter,
 * invoke and JSON forms, and a second checks what is left of the text for display once the markup
 * is stripped. Structured calls with broken arguments are filtered separately, and the last table
 * runs the combined step, where the text and the structured list of one response meet. The inputs
 * are plain strings and objects, so no test depends on another.
 */
import { expect, test } from 'vitest'
import {
  enrichLlmToolCalls,
  extractToolCallsFromContent,
  filterCompleteFunctionToolCalls,
  hasIncompleteToolCallMarkup,
  stripToolCallMarkup,
} from '../../../src/agent/catalog/tool-call-fallback.ts'
import { processorTimeOf } from '../../fixtures/processor-time.ts'

/**
 * A single complete call written with spaced bars. The strip and enrich tests use it again, so a
 * change to its command or name shows up in three places.
 */
const DSML = `<| |DSML| | calls>
<| |DSML| | invoke name="host_exec">
<| |DSML| | parameter name="command">ls</| |DSML| | parameter>
</| |DSML| | invoke>
</| |DSML| | calls>`

// Each row gives a text and the name and arguments expected from it. Names come out as catalog
// names, so exec, bash and shell become host_exec and rg becomes grep. A lone unknown key of a
// shell call is taken as the command, as with cmd, but with cwd beside it both keys stay as they
// were. An unclosed call counts if it carries some content, while a bare opening invoke yields
// nothing, because its arguments may still be on their way.
test.each([
  ['DSML with spaced bars', DSML, [['host_exec', { command: 'ls' }]]],
  [
    'DSML with full-width bars',
    '<｜DSML｜tool_calls><｜DSML｜invoke name="grep"><｜DSML｜parameter name="pattern" string="true">a\nb</｜DSML｜parameter></｜DSML｜invoke></｜DSML｜tool_calls>',
    [['grep', { pattern: 'a\nb' }]],
  ],
  [
    'an unclosed function form',
    '<tool call><function=exec><parameter=command>dir',
    [['host_exec', { command: 'dir' }]],
  ],
  [
    'a function with several parameters',
    '<TOOL_CALL>\n<function=fs_write_file>\n<parameter=filePath>\na.txt\n</parameter>\n<parameter=content>\n1 < 2\n</parameter>\n</function>\n</TOOL_CALL>',
    [['fs_write_file', { filePath: 'a.txt', content: '1 < 2' }]],
  ],
  ['a function with a bare command', '<function=bash>ls -la', [['host_exec', { command: 'ls -la' }]]],
  [
    'a parameter named after the tool',
    '<parameter name="bash">ls -la</parameter><parameter name="timeout">5000</parameter>',
    [['host_exec', { command: 'ls -la', timeoutMs: 5000 }]],
  ],
  [
    'self-closing parameters',
    '<parameter name="host_exec" value="pwd"/><parameter name="timeoutMs" value="9"/>',
    [['host_exec', { command: 'pwd', timeoutMs: 9 }]],
  ],
  [
    'JSON bodies, one of them twice',
    '<tool_call>{"name":"fs_read_file","arguments":{"filePath":"a.txt"}}</tool_call>'.repeat(2) +
      '<tool_call>{"tool":"rg","parameters":{"pattern":"x"}}</tool_call>',
    [
      ['fs_read_file', { filePath: 'a.txt' }],
      ['grep', { pattern: 'x' }],
    ],
  ],
  [
    'a wrapper tag inside a JSON text',
    '<tool_call>{"name":"grep","arguments":{"pattern":"<tool_call>"}}</tool_call>',
    [['grep', { pattern: '<tool_call>' }]],
  ],
  ['a closed call without arguments', '<invoke name="agent_inspect"></invoke>', [['agent_inspect', {}]]],
  ['a call cut off before its arguments', '<invoke name="agent_inspect">', []],
  ['an invoked shell call with a bare text', '<invoke name="shell">ls</invoke>', [['host_exec', { command: 'ls' }]]],
  [
    'a command under another name',
    '<tool_call>{"name":"bash","arguments":{"cmd":"ls","timeout":"5"}}',
    [['host_exec', { command: 'ls', timeoutMs: 5 }]],
  ],
  [
    'no guess among several',
    '<tool_call>{"name":"bash","arguments":{"cmd":"ls","cwd":"/"}}',
    [['host_exec', { cmd: 'ls', cwd: '/' }]],
  ],
  ['plain text', 'if a < b then', []],
])('reads %s', (_why, text, expected) => {
  // The same JSON body twice gives one call, so the row with three bodies expects two.
  const calls = extractToolCallsFromContent(text)
  expect(calls.map((call) => [call.name, call.arguments])).toEqual(expected)
  // Ids are not compared by value, they only have to differ within one text, since results are
  // matched to calls by id.
  expect(new Set(calls.map((call) => call.id)).size).toBe(calls.length)
})

// An unclosed call cuts the text from its tag to the end, while a closed bare parameter is cut out
// alone, which is why "a  b" keeps both spaces. Code spans and fences, even one not yet closed,
// keep their markup and blank lines, and a tag merely mentioned in a sentence stays. Outside code,
// three or more line breaks shrink to two.
test.each([
  ['everything from the first call on', 'Let me look.\n\n<invoke name="grep"></invoke>\nDone.', 'Let me look.'],
  ['a whole DSML block', DSML, ''],
  [
    'parameters without a wrapper',
    'a <parameter name="bash">ls</parameter><parameter=x>y</parameter> b <parameter=z>cut',
    'a  b',
  ],
  ['spare line breaks, markup or not', '  a\n\n\n\nb\n', 'a\n\nb'],
  [
    'nothing in code',
    'Write `<tool_call>`:\n\n\n\n```xml\n<invoke name="a">\n\n\n\n</invoke>\n```\nor <invoke name="b">`x`',
    'Write `<tool_call>`:\n\n```xml\n<invoke name="a">\n\n\n\n</invoke>\n```\nor',
  ],
  ['nothing in a block that still streams', 'So:\n~~~\n<tool_call>\n\n\n\n{', 'So:\n~~~\n<tool_call>\n\n\n\n{'],
  [
    'no sentence about a tag',
    'Begin with <tool_call> as the tag. Then go on.',
    'Begin with <tool_call> as the tag. Then go on.',
  ],
  ['nothing of ordinary tags', '1 < 2 and <b>bold</b>', '1 < 2 and <b>bold</b>'],
])('strips %s', (_why, text, expected) => {
  expect(stripToolCallMarkup(text)).toBe(expected)
})

// Every repeat opens something that is never properly closed. A scan that searched to the end of
// the text from each opening would take quadratic time over 20,000 of them.
test('a model that repeats an opening tag for ever does not stall the display', () => {
  const spent = processorTimeOf(() => {
    for (const tag of [
      '<tool_call>',
      '<parameter=a>',
      '<parameter name="a">',
      '<function=x>',
      '<invoke name="a">',
      '`a ',
      '~~~ ',
      '\n> ```\n',
    ]) {
      stripToolCallMarkup(tag.repeat(20_000))
      extractToolCallsFromContent(tag.repeat(20_000))
    }
  })
  expect(spent).toBeLessThan(3000)
})

// An empty argument string means a call without arguments and becomes an empty object, whereas
// JSON that breaks off drops the call, since running it with nothing would be a different request.
// Entries without a name, and null, are dropped too. The nested form keeps its arguments as a JSON
// string and the flat form gets an object.
test('cut-off arguments never become an empty object', () => {
  const complete = { id: '1', type: 'function', function: { name: ' grep ', arguments: '{ "pattern": "x" }' } }
  expect(
    filterCompleteFunctionToolCalls([
      complete,
      { name: 'glob', arguments: '' },
      { name: 'grep', arguments: '{"path":"/foo' },
      { name: '', arguments: '{}' },
      null,
    ]),
  ).toEqual([
    { ...complete, function: { name: 'grep', arguments: '{"pattern":"x"}' } },
    { name: 'glob', arguments: {} },
  ])
})

// When the text yields a call, the markup leaves the content. When it does not, the content stays
// exactly as it was, spaces included. In the last row both the markup and the structured call are
// broken, and only the markup flag is set.
test.each([
  [
    'calls in the text replace missing ones',
    { content: `Look.\n${DSML}`, model: 'm' },
    { content: 'Look.', model: 'm', toolCalls: [{ name: 'host_exec' }], incompleteToolMarkup: false },
  ],
  [
    'a cut-off structured call',
    { content: ' text ', toolCalls: [{ name: 'grep', arguments: '{"path":"/foo' }] },
    { content: ' text ', toolCalls: [], incompleteToolMarkup: false, incompleteJsonToolCalls: true },
  ],
  [
    'markup without a readable call',
    { content: '<tool call>', toolCalls: [{ name: 'grep', arguments: '{' }] },
    { content: '<tool call>', toolCalls: [], incompleteToolMarkup: true, incompleteJsonToolCalls: false },
  ],
])('enrichLlmToolCalls: %s', (_why, response, expected) => {
  expect(enrichLlmToolCalls(response)).toMatchObject(expected)
  // The standalone check on the raw content has to agree with the flag set by enrichLlmToolCalls.
  expect(hasIncompleteToolCallMarkup(response.content)).toBe(expected.incompleteToolMarkup)
})
