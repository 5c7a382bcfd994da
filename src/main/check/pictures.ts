/**
 * What the pictures show that the end of the run lists, in this order. The scratch folder holds others beside them.
 */
export const PICTURES: Readonly<Record<string, string>> = {
  'welcome.png': 'the very first screen, before it is dismissed',
  'subscriptions.png': 'the subscriptions box',
  'calendar-subscribed.png': 'a subscribed event, read only',
  'settings-alerts.png': 'what notifications say',
  'about-requests.png': 'what leaves this computer',
  'sync-error.png': 'a fetch that failed, said above the mail',
  'password-again.png': 'a mailbox that cannot fetch, given its password in place',
  'composer-addresses.png': 'the address rows, Bcc opened on request',
  'alias-sign-off.png': 'a send-as address with a sign-off of its own',
  'row-actions.png': 'what a row offers under the keyboard',
  'keys-card.png': 'the keyboard card',
  'unsubscribe-card.png': 'how a newsletter will be left',
  'more-menu.png': "the reader's More menu",
  'reader-below.png': 'messages below the list',
  'meeting-from-email.png': 'a meeting made from a message',
  'all-mailboxes.png': 'every mailbox in one list',
  'saved-replies.png': 'the menu of saved replies',
  'search-buttons.png': 'searching with buttons',
  'settings-saved-tick.png': 'a setting that has saved itself',
  'sign-in-steps.png': "a provider's own steps",
  'ai-view.png': 'what AI does, and how it is connected',
  'email-app-question.png': 'the question about email links, shown by hand: a check run is never asked',
  'update-ready.png': 'a new version, offered above the list',
};
