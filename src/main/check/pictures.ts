/**
 * What the pictures show that the end of the run lists, in this order. The scratch folder holds others beside them.
 */
export const PICTURES: Readonly<Record<string, string>> = {
  'welcome.png': 'the very first screen, before it is dismissed',
  'sync-error.png': 'a fetch that failed, said above the mail',
  'composer-addresses.png': 'the address rows, Bcc opened on request',
  'row-actions.png': 'what a row offers under the keyboard',
  'keys-card.png': 'the keyboard card',
  'unsubscribe-card.png': 'how a newsletter will be left',
  'all-mailboxes.png': 'every mailbox in one list',
  'saved-replies.png': 'the menu of saved replies',
  'search-buttons.png': 'searching with buttons',
  'subscriptions.png': 'the subscriptions box',
  'calendar-subscribed.png': 'a subscribed event, read only',
};
