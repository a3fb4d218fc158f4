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
  /** Keys of tickets that can't be started before this one is done. */
  readonly blocks?: readonly string[];
  /** Part of the order service's next release. */
  readonly isForNextRelease?: boolean;
  /** Paragraphs. */
  readonly description: readonly string[];
  readonly comments?: readonly {
    readonly author: string;
    readonly created: Date;
    readonly text: string;
  }[];
}
