export async function markFolderReadFlow(_folder: string): Promise<void> {}

/** Trash and Junk only. */
export async function askToEmpty(_folder: string): Promise<void> {}

export async function newFolderInside(_folder: string): Promise<void> {}

export async function renameFromRail(_folder: string): Promise<void> {}

export async function deleteFromRail(_folder: string): Promise<void> {}
