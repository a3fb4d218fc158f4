/** What other agents may see of the coding sessions. */
export interface CodingSessionReader {
  /**
   * The session of a ticket's key, or of words from its title; without them a list of the recent
   * sessions. Written for a model.
   */
  read(session: { readonly ticketKey?: string | undefined }): Promise<string>;
}
