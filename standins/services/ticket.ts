export interface Ticket {
  readonly key: string;
  readonly summary: string;
  readonly type: 'Epic' | 'Story' | 'Task' | 'Bug';
  readonly status: 'Backlog' | 'To Do' | 'In Progress' | 'In Review' | 'Done';
  readonly priority: 'Highest' | 'High' | 'Medium' | 'Low';
  readonly created: Date;
  readonly updated: Date;
  readonly reporter: string;
  readonly assignee?: string;
  readonly resolution?: string;
  readonly storyPoints?: number;
  readonly labels?: readonly string[];
  readonly parent?: string;
  /** Keys of tickets that can't begin before this one is done. */
  readonly blocks?: readonly string[];
  /** In the next release of the order service. */
  readonly isForNextRelease?: boolean;
  /** Paragraphs. */
  readonly description: readonly string[];
  readonly comments?: readonly {
    readonly author: string;
    readonly created: Date;
    readonly text: string;
  }[];
}
