/** What a view's model starts from inside a tour. Words are member names, several to a line. */
interface Defaults {
  /**
   * Names that start as null. As in the other kinds, each string holds one or more names with
   * exactly one space between them, and the line breaks between strings carry no meaning.
   */
  null?: readonly string[]
  /**
   * Names that start as false. The kind is chosen for each view separately: `loading` is false in
   * RoomView but null in LobbyView, so a name can't be moved on the strength of its kind
   * elsewhere.
   */
  false?: readonly string[]
  /**
   * Used by SocialView alone, for `showStewardConversations`.
   */
  true?: readonly string[]
  /**
   * Names that start as the number 0, which covers ids such as `roomId` as well as counts such as
   * `total`.
   */
  zero?: readonly string[]
  /**
   * Names of string fields, which all start from the one string under `text` in `schema`.
   */
  text?: readonly string[]
  /**
   * Names that start as an empty array, a separate one for each name, so that filling one list
   * leaves the others as they were.
   */
  list?: readonly string[]
  /**
   * Names that start as an empty object, again one for each name. `expanded` belongs here in
   * RoomList, while the same name is a plain false in SocialView.
   */
  record?: readonly string[]
  /** Present, but holding no value; distinct from null. */
  unset?: readonly string[]
  /**
   * Defaults that fit no kind, written as name and value instead of lines of names. The keys are
   * taken whole and are not split at spaces. The values go into the schema uncloned, so an object
   * given here would be the same object in `fields`. SocialView uses it to start
   * `conversationFilter` at 'all'.
   */
  other?: Readonly<Record<string, unknown>>
}

/**
 * Splits a line into a union of its names at the type level, as `words` does at run time; the two
 * must split alike, or the types would promise names that the object lacks. The first space ends
 * Word, and Rest goes round again until no space is left: 'links iconOnlyNav' gives 'links' |
 * Words<'iconOnlyNav'>, hence 'links' | 'iconOnlyNav'. A union of lines is split member by member.
 * A line typed as plain string comes out as string, and the check on names is lost.
 */
type Words<Line extends string> = Line extends `${infer Word} ${infer Rest}` ? Word | Words<Rest> : Line
/**
 * The arrays of lines in D, whatever their kind. `other` is left out because its keys are names
 * already, and Extract drops whatever isn't an array of strings, such as the undefined of an
 * optional kind.
 */
type Lines<D> = Extract<D[Exclude<keyof D, 'other'>], readonly string[]>
/**
 * The union of a view's field names: those split from its lines, plus the keys of `other` when D
 * has it. For SocialView the second part adds 'conversationFilter'; for a view without `other` it
 * is never and adds nothing.
 */
type FieldName<D extends Defaults> =
  | Words<Lines<D>[number]>
  | (D extends { other: infer Other } ? keyof Other & string : never)

/**
 * What `schema` returns for one view. Field and Action carry the literal names, from which
 * `ModelMember` builds the list of what a view may read; with their defaults the type describes a
 * schema whose names aren't known. The object is created once with the module and shared from then
 * on, so code that wrote into `fields` would change what later models start from.
 */
export interface TeachingModelSchema<Field extends string = string, Action extends string = string> {
  /** Member name to default; each model takes deep copies. */
  fields: Record<Field, unknown>
  /** Members that fail inside a tour unless the tour supplies them. */
  actions: readonly Action[]
}

/**
 * Turns lines into single names, in order and with repeats kept, so a repeated action still shows
 * up when names are counted. 'label icon name' gives three names. The split is at every single
 * space: two in a row, or one at the end of a line, would add a name without characters. The
 * default covers a kind that is passed as undefined.
 */
const words = (lines: readonly string[] = []) => lines.flatMap((line) => line.split(' '))

/**
 * Expands the compact lists of one view into a schema. NetworkSettings, for example, passes
 * 'confirmOff' under `false` and one line of three actions, and gets fields { confirmOff: false }
 * and actions ['networkForceRelay', 'setForceRelay', 'turnOff']. The const type parameters keep
 * each line as a literal type without `as const` at the calls; `Words` needs the literals to find
 * the names. They also infer readonly arrays, which is why the constraints are readonly too.
 */
function schema<const D extends Defaults, const Actions extends readonly string[]>(
  defaults: D,
  actions: Actions,
) {
  // Separates the ready-made values from the kinds, since the loop below would take `other` for a
  // list of lines. The cast gives up the exact type of D, which is needed only for the result.
  const { other, ...kinds } = defaults as Defaults
  // The starting value for each kind. The keys must match those of Defaults apart from `other`:
  // the loop looks values up by kind behind a cast, so a kind missing here would pass the compiler
  // and give its fields undefined.
  const values = {
    null: null,
    false: false,
    true: true,
    zero: 0,
    text: '',
    list: [],
    record: {},
    unset: undefined,
  }
  // Goes in first, so a name that also stands under a kind ends with the kind's value. The spread
  // copies one level only.
  const fields: Record<string, unknown> = { ...other }
  // Visits only the kinds that the view wrote, in the order it wrote them. That order matters only
  // if a name stands under two kinds: it remains one key, with the value of the later kind.
  for (const [kind, lines] of Object.entries(kinds)) {
    // Cloned for each name, because `values` holds a single array and a single object that all
    // `list` or `record` names of the view would otherwise share. In RoomView, `tagDraft` and
    // `roster` thus get two arrays. For `unset` the clone is undefined, but the assignment still
    // creates the key, so `in` finds the member.
    for (const name of words(lines)) fields[name] = structuredClone(values[kind as keyof typeof values])
  }
  // The compiler can't follow names through split strings, so the cast states what the loop has
  // built. It holds only while `Words` and `words` split alike. With an empty list of actions, as
  // in ThemeToggle, the action type is never and the array is empty.
  return { fields, actions: words(actions) } as unknown as TeachingModelSchema<
    FieldName<D>,
    Words<Actions[number]>
  >
}

/**
 * Every member that a view takes from its model, for each view that a tour can show. A live model returns at least
 * these names and the view reads no others, so the same view runs on a tour's demo data.
 */
export const teachingModelSchemas = {
  RoomView: schema(
    {
      null: [
        'notice room lockTarget activeRoom state route roomSocial roomTeams voice copiedIp memberBusy',
        'memberConfirm currentMatch mediaMatchId capture relayConfirm latencyFirstConfirm',
        'transportProtoConfirm relayAllConfirm roomAction testingMember launchPrompt settle',
      ],
      false: [
        'loading isHost hasGameTags editingTags codeCopied hasSeat editingNotice savingNotice',
        'canStream editingStream savingStream launching inviting locking busy roomActionBusy',
        'connectionStopped blockingEntry connected progressDismissed blockedByActiveRoom savingTags',
        'editingMatch capturingHere savingMatch capturePickerOpen includeGameAudio gameAudioSupported',
        'recovering forceRelay customArgsOpen repairingHelper',
      ],
      text: [
        'error noticeDraft noticeError streamTitleDraft streamDraft streamError matchDraft',
        'captureError chosenCaptureSource phaseLabel roomActionError relayConfirmMessage password',
      ],
      zero: ['progressStage viewingPlayer roomId'],
      list: ['tagDraft roster matchDraftOptions captureSources transportProtoOptions'],
      record: ['launchable matchStatusText'],
    },
    [
      'backgroundRoom startEditTags gameName copyRoomCode saveNotice startEditNotice openStream',
      'removeStream saveStream startEditStream startGame openLaunchOptions toggleLock openRoomChat',
      'openRoomAction connect rungLabel saveTags session openRoomOnboarding memberLatency memberGrade',
      'diagnosticsVisible memberSignalLabel canTestMember testMember memberSpeaking memberVoice',
      'memberVoiceLabel memberCause memberLink memberQualityDiagnostics points displayName',
      'copyMemberIp startEditMatch roomMatchLabel applyMatch openCapturePicker beginCapture features',
      'load askRelay networkLatencyFirst networkTransportProto transportProtoLabel networkCustomArgs',
      'openBackgroundServiceSettings repairHelper exitRoom dismiss applyRelayAll setRoomForceRelay',
      'setRoomLatencyFirst setRoomTransportProto runMemberAction finishExit',
    ],
  ),
  ProfileView: schema(
    {
      null: [
        'identities identitiesQuery mfaQuery mfa mfaSetup mfaDialog viewingGiftCodes',
        'applicationsQuery pendingApplication info activeRoom steamDialog steam mfaRecovery',
        'bindingProvider bindingStart',
      ],
      false: [
        'pickingAvatar passportCopied realnameOpen isGuest steamBound hasPassword phoneLoginOpen',
        'buyingGiftCodes buyingTickets viewingTickets applyOpen diagnosticUploadOpen hideToTray',
        'showLatestVersion signOutConfirm steamOpen steamLoading mfaBusy phoneOpen phoneBusy',
        'phoneSending nicknameOpen savingName emailOpen emailBound emailBusy emailSending',
        'passwordOpen passwordBusy applying',
      ],
      text: [
        'bindingBusy bindingError passwordUpdatedAt rawPhone steamError mfaCode mfaError mfaDone',
        'phoneMode phoneHint phoneError nickname nicknameError emailAddress emailHint emailError',
        'passwordError applyError',
      ],
      list: ['visibleIdentities applications'],
      record: ['brandColor applicationStatusText phoneForm emailForm passwordForm applyForm'],
    },
    [
      'session features openNickname copyPassportId diagnosticsVisible date clubs providerIcon',
      'openSteam showBoundAt unboundHint openPhone openEmail beginBind openPassword',
      'onDiagnosticsTitleDblClick setHideToTray updateChecking updateError checkUpdate updateResult',
      'updateArtifact openUpdateDownload signOut confirmSignOutFromRoom hours startMfa qrDataUri',
      'confirmMfa newRecoveryCodes turnOffMfa closeBinding onBindDone submitPhone sendPhoneCode',
      'saveName submitEmail sendEmailBindCode submitPassword viewBoughtGiftCodes submitApplication',
    ],
  ),
  SocialView: schema(
    {
      null: [
        'activeRoom voice startResize resize stopResize resizeWithKeyboard current notice removing',
        'activeRoomDetail router roomSocial leaving renaming blocksDialog unblocking requestsDialog',
        'selectedRequests globalEntry socialPanel socialHeader fullscreenBack chatPanel renameDialog',
      ],
      false: [
        'expanded resizing teachingChatOpen isMac presenceLoaded presenceSaving roomSelected',
        'roomConversationPending showStewardConversationsToggle showConversationFilters',
        'showPendingFilter canMarkAllRead canResolveAllPending confirmResolveAllOpen addFriendOpen',
        'loading stewardSearching stewardSearchLoading stewardSearchHasMore',
        'startingStewardConversation currentRoomActive composerHidden blocksLoading blocksOpen',
        'requestsLoading batchBusy',
      ],
      true: ['showStewardConversations'],
      text: [
        'section channel channelAttention memberServiceAttention search error stewardSearchError',
        'roomGameLogo readonlyReason remarkDraft groupDraft blocksError requestsError',
      ],
      zero: [
        'visibleUnread requestCount panelWidth minWidth maxWidth onlineCount unreadConversationCount',
        'pendingConversationCount resolving viewingPlayer invitingFriend currentDirectPeer',
      ],
      list: [
        'compactFriends filteredConversations stewardSearchMembers filteredFriends friendGroups',
        'existingFriendGroups blocks',
      ],
      record: ['flashingConversations'],
      other: { conversationFilter: 'all' },
    },
    [
      'expandSocial openRoomChannel finishSocialExit recordSocialInteraction selectSection friendList',
      'displayName startChat isOnline presenceText toggleWindowMaximize openChatList',
      'openStewardChannel preferences changePresence collapseSocial minimizeWindow closeWindow',
      'sectionSearchPlaceholder openBlocks toggleStewardConversations setConversationFilter',
      'markVisibleConversationsRead resolveServiceConversation resolveAllPendingConversations',
      'isKeptInFilter triggerConversationFlash openRequests retryLoad loadMoreStewardSearch',
      'retryStewardSearch startStewardConversation selectConversation openConversationMenu',
      'isServiceSteward serviceMemberOnline initial conversationLabel iconOf timeOf',
      'conversationSummary hasMention inviteFriend startRename closeConversation gameName kindOf chat',
      'togglePinned toggleMuted toggleAIReply clubServiceAIPaused confirmLeave removeFriend',
      'saveRemark unblock closeRequests incomingRequests toggleAllRequests settleSelected',
      'toggleRequest settleRequest outgoingRequests',
    ],
  ),
  VoiceBar: schema(
    {
      null: ['activeRoom notice voice audioControl'],
      false: ['joined inputControl micDisabled deafDisabled deafPending'],
      text: ['micPendingLabel speakingLabel statusLabel audioPopoverId micTooltip deafTooltip'],
      zero: ['controlVolume'],
    },
    [
      'act openAudioControl keepAudioControlOpen scheduleCloseAudioControl closeAudioControl',
      'setAudioPopoverDragging toggleMic toggleDeaf',
    ],
  ),
  VoiceSettings: schema(
    {
      null: ['voice keyControlError liveLevel'],
      false: [
        'needsPermission errorDenied unlocking testDisabled testStarting testing widgetSaving',
        'widgetAvailable widgetPermissionBusy',
      ],
      text: [
        'error shownInput shownOutput noiseHint gateHint keyError meterHint micOnJoinHint widgetError',
        'widgetScreenPermission',
      ],
      list: ['inputOptions outputOptions'],
      record: ['widget'],
    },
    [
      'openMicrophoneSettings unlockLabels voiceInputDevice voiceOutputDevice voiceNoiseSuppression',
      'voiceNoiseSuppressionOptions voiceGateMode authorizeVoiceKey voicePushToTalkRecording',
      'recordTalkKey voiceKeyLabel voicePushToTalkKey voiceGateModeOptions toggleTest meterPercent',
      'voiceGateThreshold voiceMicOnJoin voiceMicOnJoinOptions teamSoundPreviewing',
      'toggleTeamSoundPreview roomTeamSoundsEnabled setWidget authorizeWidgetScreen',
    ],
  ),
  InviteDialog: schema(
    {
      null: ['pickedClubs pickedUsers outcome'],
      false: ['modal sending copied overflow preparing'],
      text: ['search error'],
      zero: ['total'],
      list: ['clubs friends'],
    },
    ['close copyInvite send toggleClub clubName toggleUser presenceText'],
  ),
  ChatPanel: schema(
    {
      null: [
        'revoking imageViewer mentionQuery draftView mentionPicker typingStatus imageInput roll',
        'stickerTrigger imagePreviews selectedImage reporting scroller composerInput',
      ],
      false: [
        'paging showJumpToLatest composing mentionLoading mentionFailed mentionsHaveMore diceDisabled',
        'showStickers sending reportBusy',
      ],
      text: [
        'historyError mentionListId composerPlaceholder imageError diceError draft imagePreview',
        'reportPreview reportReasonId reportReason reportNote reportError',
      ],
      zero: ['me historyDividerIndex viewingPlayer'],
      list: ['list mentionCandidates typingNames gallery'],
    },
    [
      'confirmRevoke onScroll isMine onRight mentionsMe bodyOf senderLabel openPlayer openMessageMenu',
      'chatTime canRevoke revoke openReport updateImagePreview stickerImage chat jumpToLatest',
      'pickMention loadMoreMentions pasteImage onInput onComposerKeydown onComposerClick pickImage',
      'sendSticker send clearImage sendImage closeReport submitReport focusComposer',
    ],
  ),
  SocialPreferencesSettings: schema(
    {
      null: ['savingKeys'],
      false: ['loading savingNotifications loaded'],
      text: ['error notificationMode'],
      list: ['cornerOptions notificationModes sendOptions sideOptions'],
      record: ['notificationPrefs'],
    },
    [
      'load setNotificationCorner setNotificationMode sendShortcut myMessageSide preferences',
      'savePreference',
    ],
  ),
  NetworkSettings: schema(
    {
      false: ['confirmOff'],
    },
    ['networkForceRelay setForceRelay turnOff'],
  ),
  ThemeToggle: schema(
    {
      null: ['cycle'],
      text: ['label icon name'],
    },
    [],
  ),
  LobbyView: schema(
    {
      null: [
        'router activeRoom keyword hideLocked hidePassword game games sort stats tagOptions',
        'filterTags loading error filtered pageCount page',
      ],
      false: ['creating refreshingRooms matching matchLoading'],
      text: ['matchError'],
      list: ['matches'],
    },
    ['openMatch features gameName toggleFilterTag goPage points refreshRooms openCreateRoom'],
  ),
  ClubsView: schema(
    {
      null: [
        'showClubRail selected railClubs clubId error detailQuery loading expiresAt subscribed',
        'canCreateRoom joinedClub banned buyingClub ticketClub creatingClub router pricing',
        'eventsLoading eventsQuery clubEvents roomsLoading roomsQuery clubRooms gatheringsQuery',
        'clubGatherings gatheringsLoading',
      ],
      false: [
        'roomAccessLoading giftCodeNavigating openingCheckin openingService openingChannel',
        'refreshingRooms refreshingGatherings',
      ],
      text: ['roomAccessError giftCodeNavigationError channelError'],
      zero: ['gatheringAction sharingGathering'],
      unset: ['initialRedeemCode choosingGiftCode'],
    },
    [
      'openClub date dateTime features session openCheckin contactStewards startGathering openChannel',
      'openLink money promoLeft eventMonth eventDay openEvent membershipPaid refreshRooms',
      'refreshGatherings refreshRoomAccess joinGathering leaveGathering shareGathering',
      'subscribeMembership renewMembershipForRoom openRoomForm closeMembership rechargeMembership',
      'changeGiftCodeClub cancelGiftCodeClubChange useGiftCodeAtClub',
    ],
  ),
  EventsView: schema(
    {
      null: ['loading error selectedEvent touchCapable swipe selectedBackdrop events eventDetail'],
      false: ['carouselHovered carouselFocused'],
    },
    [
      'swipeWithTrackpad startSwipe endSwipe selectEvent statusText leaveCarousel eventTierText',
      'dateRange session',
    ],
  ),
  EventDetailView: schema(
    {
      null: [
        'eventQuery event status registration teamsQuery myTeam isCaptain enrollOpen teams',
        'bracketQuery bracket stageMatches roomEligible enrollWindow phase registrationsQuery',
        'registrationText activeRoom router ended signupLabel',
      ],
      false: ['busy editingAbout creatingTeam confirmingMatchRoom copied shareCopied signingUp'],
      text: ['contentAssetBase aboutDraft actionError'],
      record: ['roleText'],
    },
    [
      'eventTierText toggleLock startEditAbout leaveTeam saveAbout teamFull joinTeam roundLabel',
      'dateTime api eventTime enrollPhaseText openMatchRoom dropOut copyPanel copyShare',
    ],
  ),
  GrowthView: schema(
    {
      null: ['loading error totals mine monthly monthlyGames grouped history ledger'],
      zero: ['busyMedal'],
      record: ['reasonText'],
    },
    [
      'points hours monthlyPercent pointDelta isDisplayed toggleDisplay remainText gameDisplays',
      'pointText dateTime',
    ],
  ),
  LeaderboardView: schema(
    {
      null: ['period game clubId loading error board me ahead around medalGame boardRef'],
      false: ['exporting'],
      text: ['exportError'],
      zero: ['viewing'],
    },
    ['gameList clubs clubName exportImage points isMe rankTone hours'],
  ),
  SideNav: schema(
    {
      null: ['links iconOnlyNav'],
    },
    ['isActive'],
  ),
  RoomList: schema(
    {
      null: ['activeRoom'],
      false: ['needsRoomRealname'],
      zero: ['viewingPlayer'],
      record: ['expanded memberLoading members memberError'],
    },
    [
      'roomVisual toggleMembers gameName gameLogo loadMembers memberTitle points openStream',
      'createdAgo dateTime joinable requireRoomRealname',
    ],
  ),
  PlayerDialog: schema(
    {
      null: ['visible profile loadError showRatings rated reputation wornMedals ratings isMe'],
      false: ['passportCopied composing friendSent busy confirmBlock'],
      text: ['actionError friendMessage'],
      list: ['stewardClubs'],
    },
    ['copyPassportId points hours sendFriendRequest toggleBlock startStewardChat'],
  ),
}

/**
 * Follows the keys of the table, so a view that is added there becomes a valid argument of
 * `ModelMember` without a second list to maintain.
 */
export type TeachingView = keyof typeof teachingModelSchemas

/** Read by their views, and supplied by a tour without standing in a schema. */
interface SuppliedMembers {
  /**
   * These two names are in neither the fields nor the actions of RoomView, so a model made from
   * the schema alone lacks them. The key has to be spelled as in the table: `ModelMember` looks it
   * up by the view's name, and for views without an entry the lookup gives never and adds no
   * names.
   */
  RoomView: 'memberMeasuring' | 'memberNodeGrade'
}

/** Every name that a view may read of its model. */
export type ModelMember<View extends TeachingView> =
  | keyof (typeof teachingModelSchemas)[View]['fields']
  | (typeof teachingModelSchemas)[View]['actions'][number]
  | SuppliedMembers[View & keyof SuppliedMembers]
