/**
 * What a request asks a model and what the model says, in the same form for every vendor, so that a
 * prepared answer works with any provider.
 */

export interface ModelAsk {
  readonly model: string;
  readonly system: string;
  /** Every text from the user's side except tool results, oldest first. */
  readonly userTexts: readonly string[];
  /** The audio in the request, in base64. */
  readonly audio: readonly string[];
  /** Whether the request includes an image. */
  readonly hasImage?: boolean;
  /** The names of the tools on offer, short or full as the program sent them. */
  readonly tools: readonly string[];
  /** The tool that must be called now. */
  readonly forcedTool?: string | undefined;
  /** What the tools have answered so far, oldest first. */
  readonly toolResults: readonly string[];
  /** The JSON Schema that the answer's text must match. */
  readonly schema?: JsonSchema | undefined;
}

export type JsonSchema = Readonly<Record<string, unknown>>;

export interface ToolCall {
  readonly name: string;
  readonly args?: Readonly<Record<string, unknown>>;
}

export interface ModelAnswer {
  readonly text?: string;
  readonly calls?: readonly ToolCall[];
  readonly usage?: AnswerUsage;
  /** Why it ended, in the vendor's words. By default, because the answer is complete. */
  readonly ending?: string;
}

/** Tokens. Defaults to 0. */
export interface AnswerUsage {
  /** Including cached ones. */
  readonly input?: number;
  readonly cached?: number;
  /** Tokens written to the cache, on Anthropic. */
  readonly written?: number;
  /** Without thinking tokens. */
  readonly output?: number;
  readonly thinking?: number;
}

/** Returns the text of each part of a message, for any vendor. */
export function textsIn(parts: readonly { readonly text?: string }[]): string[] {
  return parts.flatMap(({ text }) => (text === undefined ? [] : [text]));
}

/** Answers the requests that it knows, and leaves the others to the next one. */
export type PreparedAnswer = (ask: ModelAsk) => ModelAnswer | undefined;

/** Returns the simplest value that a JSON Schema allows. Lists get one element. */
export function exampleOf(schema: JsonSchema, name = 'value'): unknown {
  const either = schema['anyOf'] ?? schema['oneOf'];
  if (Array.isArray(either)) return exampleOf(either[0] as JsonSchema, name);
  if ('const' in schema) return schema['const'];
  if (Array.isArray(schema['enum'])) return schema['enum'][0];
  const type = Array.isArray(schema['type']) ? schema['type'][0] : schema['type'];
  switch (String(type).toLowerCase()) {
    case 'object': {
      const fields = (schema['properties'] ?? {}) as Record<string, JsonSchema>;
      const required = schema['required'] as readonly string[] | undefined;
      return Object.fromEntries(
        Object.entries(fields)
          .filter(([field]) => required?.includes(field))
          .map(([field, of]) => [field, exampleOf(of, field)]),
      );
    }
    case 'array':
      return schema['items'] ? [exampleOf(schema['items'] as JsonSchema, name)] : [];
    case 'number':
    case 'integer':
      return schema['minimum'] ?? 0;
    case 'boolean':
      return false;
    case 'null':
      return null;
    default:
      return `Example of ${name}`;
  }
}
