// The form in which a tool is described to a model.

/** The part of JSON Schema that tool parameters use. */
export interface JsonSchema {
  type?: string | readonly string[]
  description?: string
  properties?: Readonly<Record<string, JsonSchema>>
  required?: readonly string[]
  items?: JsonSchema
  additionalProperties?: boolean | JsonSchema
  enum?: readonly unknown[]
  const?: unknown
  default?: unknown
  minimum?: number
  maximum?: number
  not?: JsonSchema
  allOf?: readonly JsonSchema[]
  anyOf?: readonly JsonSchema[]
  if?: JsonSchema
  then?: JsonSchema
}

/** One tool as the model sees it, in the function form of chat requests. */
export interface ToolDef {
  type: 'function'
  function: { name: string; description: string; parameters: JsonSchema }
}
