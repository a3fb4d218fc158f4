/** What other agents may see of the coding sessions. */
export interface CodingSessionReader {
  /**
   * Returns the session for a ticket key or for words in its title, or otherwise a list of the recent
   * sessions. Written for a model.
   */
  read(session: { readonly ticketKey?: string | undefined }): Promise<string>;
}
