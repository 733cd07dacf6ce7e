// The embedding model that the user has put on this machine. It runs in a thread of its own, which each text blocks.
import { existsSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { unitVector } from '../foundation/base/vectors.ts'

const MAX_TOKENS = 512

async function loadModel(folder: string) {
  const [{ InferenceSession, Tensor }, { Tokenizer }] = await Promise.all([
    import('onnxruntime-node'),
    import('@huggingface/tokenizers'),
  ])
  const tokenizer = new Tokenizer(JSON.parse(readFileSync(join(folder, 'tokenizer.json'), 'utf8')), {})
  const quantized = join(folder, 'onnx/model_quantized.onnx')
  const session = await InferenceSession.create(existsSync(quantized) ? quantized : join(folder, 'onnx/model.onnx'))

  /** The tokenizer ignores the length that its file names; the last token closes the text and must stay. */
  function tokensOf(text: string): number[] {
    const { ids } = tokenizer.encode(text)
    return ids.length > MAX_TOKENS ? [...ids.slice(0, MAX_TOKENS - 1), ...ids.slice(-1)] : ids
  }

  return async function embedOne(text: string): Promise<number[]> {
    const ids = tokensOf(text)
    const tensorFor = (name: string) => {
      const values = name === 'input_ids' ? ids : ids.map(() => (name === 'attention_mask' ? 1 : 0))
      return new Tensor('int64', BigInt64Array.from(values, BigInt), [1, ids.length])
    }
    const outputs = await session.run(Object.fromEntries(session.inputNames.map((name) => [name, tensorFor(name)])))
    const { data, dims } = outputs[session.outputNames[0]!]!
    // In this family of models the first token stands for the whole text.
    return [...unitVector((data as Float32Array).subarray(0, dims.at(-1)))]
  }
}

export function createLocalModel() {
  let loaded: { folder: string; model: ReturnType<typeof loadModel> } | undefined

  return {
    async embed(folder: string, text: string): Promise<number[]> {
      if (loaded?.folder !== folder) loaded = { folder, model: loadModel(folder) }
      const embedOne = await loaded.model.catch((error) => {
        loaded = undefined // its files may still be on their way
        throw error
      })
      return embedOne(text)
    },
  }
}
