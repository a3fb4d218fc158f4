/** One call to the back end's API. */
export interface ApiRequest {
  readonly method: string;
  readonly path: string;
  readonly query: URLSearchParams;
  /** The bearer token, or undefined. */
  readonly token: string | undefined;
  readonly body: unknown;
}

export interface ApiReply {
  readonly status: number;
  readonly json?: unknown;
}

export const NO_SUCH_ROUTE: ApiReply = { status: 404, json: { error: 'No such route' } };

export const badRequest = (error: string): ApiReply => ({ status: 400, json: { error } });
