// A model of the local kind, small enough to write here: a text's vector is the sum of one axis for each of its words.
import { writeFiles } from '../../fixtures/files/write-files.ts'

const DIMS = 768

// An ONNX file is plain protobuf.
const varint = (n: number): number[] => (n < 128 ? [n] : [(n & 127) | 128, ...varint(n >>> 7)])
/**
 * The low three bits of the key hold the wire type, 0 for a varint, so number(1, 768) gives 8,
 * 128, 6. The key is a single byte, which holds for fields up to 15.
 */
const number = (field: number, n: number) => Buffer.from([field << 3, ...varint(n)])
/**
 * Wire type 2 is a length and then that many bytes; texts and nested messages share it.
 */
function bytes(field: number, ...parts: (Buffer | string)[]) {
  const body = Buffer.concat(parts.map((part) => Buffer.from(part)))
  return Buffer.concat([Buffer.from([(field << 3) | 2, ...varint(body.length)]), body])
}

const [FLOAT, INT64] = [1, 7]
const node = (op: string, inputs: string[], output: string) =>
  bytes(1, ...inputs.map((input) => bytes(1, input)), bytes(2, output), bytes(4, op))
const constant = (name: string, type: number, dims: number[], data: ArrayBuffer) =>
  bytes(5, ...dims.map((dim) => number(1, dim)), number(2, type), bytes(8, name), bytes(9, Buffer.from(data)))
const port = (field: number, name: string, type: number) =>
  bytes(field, bytes(1, name), bytes(2, bytes(1, number(1, type))))

/** The words of one group mean the same. */
export function writeTinyModel(folder: string, groups: string[][]) {
  // A word's place is its token id and its row in the table, so [CLS] and [SEP] must stay at 1 and
  // 2, as the tokenizer below says. A word may occur only once: the table marks its first place,
  // the vocab keeps its last.
  const words = ['[UNK]', '[CLS]', '[SEP]', ...groups.flat()]
  const table = new Float32Array(words.length * DIMS)
  // With cat and 猫 as the first group, rows 3 and 4 get a 1 on axis 0. The special words keep rows
  // of zeros.
  for (const [axis, group] of groups.entries()) for (const word of group) table[words.indexOf(word) * DIMS + axis] = 1
  // ReduceSum adds the rows along the tokens, and Add lays that sum over each token's own row; at
  // [CLS], whose row is zero, the sum stands alone. No node reads the mask or the type ids, but
  // they are declared so that a caller can pass them.
  const graph = [
    node('Gather', ['table', 'input_ids'], 'rows'),
    node('ReduceSum', ['rows', 'axes'], 'sum'),
    node('Add', ['rows', 'sum'], 'last_hidden_state'),
    bytes(2, 'tiny'),
    constant('table', FLOAT, [words.length, DIMS], table.buffer),
    constant('axes', INT64, [1], BigInt64Array.of(1n).buffer),
    ...['input_ids', 'attention_mask', 'token_type_ids'].map((name) => port(11, name, INT64)),
    port(12, 'last_hidden_state', FLOAT),
  ]
  const vocab = Object.fromEntries(words.map((word, id) => [word, id]))
  // ReduceSum takes its axes as an input from opset 13 on. handle_chinese_chars splits Chinese
  // text into single characters, so 狗 is found inside a sentence.
  writeFiles(folder, {
    'onnx/model.onnx': Buffer.concat([number(1, 8), bytes(7, ...graph), bytes(8, number(2, 13))]),
    'tokenizer.json': JSON.stringify({
      added_tokens: [],
      normalizer: { type: 'BertNormalizer', clean_text: true, handle_chinese_chars: true, lowercase: true },
      pre_tokenizer: { type: 'BertPreTokenizer' },
      post_processor: { type: 'BertProcessing', cls: ['[CLS]', 1], sep: ['[SEP]', 2] },
      decoder: null,
      model: { type: 'WordPiece', unk_token: '[UNK]', continuing_subword_prefix: '##', vocab },
    }),
  })
}
