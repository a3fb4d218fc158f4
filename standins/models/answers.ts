/**
 * What a request asks of a model and what the model says, in one form for every vendor, so that a
 * prepared answer serves whichever provider is chosen.
 */

export interface ModelAsk {
  readonly model: string;
  readonly system: string;
  /** Every text that the user's side sent, tool results aside, oldest first. */
  readonly userTexts: readonly string[];
  /** Audio that came along, in base64. */
  readonly audio: readonly string[];
  /** A picture came along. */
  readonly hasPicture?: boolean;
  /** Names of the tools on offer, short or full as the program sent them. */
  readonly tools: readonly string[];
  /** The one tool that must be called now. */
  readonly forcedTool?: string | undefined;
  /** What the tools have answered so far, oldest first. */
  readonly toolResults: readonly string[];
  /** JSON Schema that the answer's text must follow. */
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
  /** Why it ended, in the vendor's word; unless given, because all was said. */
  readonly ending?: string;
}

/** Tokens, 0 where absent. */
export interface AnswerUsage {
  /** Cached ones included. */
  readonly input?: number;
  readonly cached?: number;
  /** Into the cache, on Anthropic. */
  readonly written?: number;
  /** Thinking ones not included. */
  readonly output?: number;
  readonly thinking?: number;
}

/** The texts among a message's parts, whichever vendor's they are. */
export function textsIn(parts: readonly { readonly text?: string }[]): string[] {
  return parts.flatMap(({ text }) => (text === undefined ? [] : [text]));
}

/** Answers the requests that it knows and leaves the others to the next one. */
export type PreparedAnswer = (ask: ModelAsk) => ModelAnswer | undefined;

/** The plainest value that a JSON Schema allows. Lists get one element. */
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
