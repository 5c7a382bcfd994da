export function settle(theme: string): Promise<void>;
export function measureText(picture: string): Promise<{ ok: boolean; why: string }[]>;
