/** Prints the state of the network. `$VslInput` has `targets` and `related_software`. For PowerShell 5.1. */
export const windowsNetworkScript = String.raw`
$Sections = [ordered]@{
  adapters = 'not_collected'
  routes = 'not_collected'
  selected_routes = 'not_collected'
  related_software = 'not_collected'
}
$Adapters = @()
$Routes = @()
$SelectedRoutes = @()
$Software = @()
$Firewall = @{ status = 'not_collected' }
$AdapterCount = 0
$AllRoutes = @()

# Lists are only ever made by @(): any other list may come out as an object with a value and a count.
function Write-Snapshot {
  Write-DiagnosticSnapshot ([ordered]@{
    status = 'present'
    captured_at = [DateTime]::UtcNow.ToString('o')
    sections = $Sections
    adapters = $Adapters
    firewall = $Firewall
    routes = $Routes
    selected_routes = $SelectedRoutes
    selection_method = 'system_route_and_udp_connect_queries_not_game_observation'
    related_software = $Software
    related_software_requested = [bool]$VslInput.related_software
    limits = [ordered]@{ adapters = 32; addresses_per_adapter = 8; routes = 192; software = 12 }
    truncated = [ordered]@{ adapters = $AdapterCount -gt 32; routes = $AllRoutes.Count -gt 192 }
  })
}

Write-DiagnosticPhase 'adapters'
$Interfaces = @{}
foreach ($Interface in Get-NetIPInterface -AddressFamily IPv4) {
  $Interfaces[[int]$Interface.InterfaceIndex] = $Interface
}
$Addresses = @(Get-NetIPAddress -AddressFamily IPv4 | Sort-Object 'InterfaceIndex', 'IPAddress')
$AllAdapters = @(Get-NetAdapter -IncludeHidden |
  Sort-Object @{ Expression = { [string]$_.Status -ne 'Up' } }, 'InterfaceIndex')
$AdapterCount = $AllAdapters.Count
$Adapters = @($AllAdapters | Select-Object -First 32 | ForEach-Object {
  $Index = [int]$_.InterfaceIndex
  $Interface = $Interfaces[$Index]
  [ordered]@{
    index = $Index
    interface_guid = [string]$_.InterfaceGuid
    name = [string]$_.Name
    description = [string]$_.InterfaceDescription
    status = [string]$_.Status
    hardware_interface = $_.HardwareInterface
    interface_metric = $Interface.InterfaceMetric
    automatic_metric = $(if ($Interface) { [string]([string]$Interface.AutomaticMetric -match '^(Enabled|True|1)$') } else { 'unknown' })
    driver_provider = $_.DriverProvider
    driver_version = $_.DriverVersionString
    addresses = @($Addresses | Where-Object { $_.InterfaceIndex -eq $Index } | Select-Object -First 8 | ForEach-Object {
      [ordered]@{ address = $_.IPAddress; prefix_length = $_.PrefixLength; state = [string]$_.AddressState }
    })
  }
})
$Sections.adapters = 'present'
Write-Snapshot

Write-DiagnosticPhase 'routes'
$AllRoutes = @(Get-NetRoute -AddressFamily IPv4 | Sort-Object 'InterfaceIndex', 'DestinationPrefix', 'RouteMetric')
$Routes = @($AllRoutes | Select-Object -First 192 | ForEach-Object {
  [ordered]@{
    interface_index = $_.InterfaceIndex
    destination_prefix = $_.DestinationPrefix
    next_hop = $_.NextHop
    route_metric = $_.RouteMetric
    interface_metric = $_.InterfaceMetric
    protocol = [string]$_.Protocol
  }
})
$Sections.routes = 'present'
Write-Snapshot

function Get-PrefixLength($Route) { [int]($Route.DestinationPrefix -split '/')[1] }

function Test-Prefix($Route, $Target) {
  $Network = [Net.IPAddress]::Parse(($Route.DestinationPrefix -split '/')[0]).GetAddressBytes()
  $Address = [Net.IPAddress]::Parse($Target).GetAddressBytes()
  $Length = Get-PrefixLength $Route
  for ($Bit = 0; $Bit -lt $Length; $Bit++) {
    $Byte = $Bit -shr 3
    if (($Network[$Byte] -bxor $Address[$Byte]) -band (128 -shr ($Bit -band 7))) { return $false }
  }
  return $true
}

# Connecting a UDP socket sends nothing, but makes the system choose a source address.
function Get-SocketSource($Target) {
  $Socket = New-Object Net.Sockets.Socket ([Net.Sockets.AddressFamily]::InterNetwork), ([Net.Sockets.SocketType]::Dgram), ([Net.Sockets.ProtocolType]::Udp)
  try {
    # Without this Windows refuses to connect to the broadcast address.
    $Socket.EnableBroadcast = $true
    $Socket.Connect([Net.IPAddress]::Parse($Target), 9)
    return $Socket.LocalEndPoint.Address.ToString()
  } finally {
    $Socket.Close()
  }
}

function New-SelectedRoute($Target, $Method, $Route, $Source) {
  if (-not $Route -or -not $Source) { throw 'no route' }
  [ordered]@{
    target = $Target
    status = 'present'
    method = $Method
    interface_index = $Route.InterfaceIndex
    source = $Source
    destination_prefix = $Route.DestinationPrefix
    next_hop = $Route.NextHop
    route_metric = $Route.RouteMetric
    interface_metric = $Route.InterfaceMetric
  }
}

function Select-Route($Target) {
  try {
    $Answer = @(Find-NetRoute -RemoteIPAddress $Target)
    $Route = $Answer | Where-Object { $_.DestinationPrefix } | Select-Object -First 1
    $Source = $Answer | Where-Object { $_.IPAddress } | Select-Object -First 1
    return New-SelectedRoute $Target 'find_net_route' $Route $Source.IPAddress
  } catch { }
  try {
    $Source = Get-SocketSource $Target
    $Index = ($Addresses | Where-Object { $_.IPAddress -eq $Source } | Select-Object -First 1).InterfaceIndex
    $Route = $AllRoutes |
      Where-Object { $_.InterfaceIndex -eq $Index -and (Test-Prefix $_ $Target) } |
      Sort-Object @{ Expression = { Get-PrefixLength $_ }; Descending = $true }, 'RouteMetric' |
      Select-Object -First 1
    return New-SelectedRoute $Target 'udp_socket_route_query_no_datagrams' $Route $Source
  } catch { }
  return [ordered]@{ target = $Target; status = 'unavailable' }
}

Write-DiagnosticPhase 'selected_routes'
$SelectedRoutes = @($VslInput.targets | ForEach-Object { Select-Route $_ })
$Sections.selected_routes = 'present'
Write-Snapshot

Write-DiagnosticPhase 'firewall'
try {
  $Profiles = @(Get-NetFirewallProfile | ForEach-Object {
    [ordered]@{
      name = [string]$_.Name
      enabled = [string]$_.Enabled
      default_inbound = [string]$_.DefaultInboundAction
      default_outbound = [string]$_.DefaultOutboundAction
    }
  })
  $AllRules = @(Get-NetFirewallRule -DisplayName '沃斯拉*' -ErrorAction SilentlyContinue -ErrorVariable RuleErrors)
  $Rules = @($AllRules | Select-Object -First 64 | ForEach-Object {
    [ordered]@{
      name = [string]$_.DisplayName
      enabled = [string]$_.Enabled
      direction = [string]$_.Direction
      action = [string]$_.Action
      profile = [string]$_.Profile
    }
  })
  # Some versions of Windows call it an error that there is no such rule, others don't.
  $HasRules = $RuleErrors.Count -eq 0 -and $Rules.Count -gt 0
  $Firewall = [ordered]@{
    status = $(if ($HasRules) { 'present' } else { 'partial' })
    owned_rules_status = $(if ($HasRules) { 'present' } else { 'unavailable_or_no_matching_rules' })
    profiles = $Profiles
    owned_rules = $Rules
    rules_truncated = $AllRules.Count -gt 64
    scope = 'product_rules_and_profiles_only'
  }
} catch {
  $Firewall = @{ status = 'unavailable' }
}
Write-Snapshot

function Get-ServiceRow($Service) {
  $Program = $null
  if ($Service.PathName -match '^\s*"([^"]+\.exe)"' -or $Service.PathName -match '^\s*(.+?\.exe)(\s|$)') {
    $Program = $Matches[1]
  }
  $Version = $null
  try {
    if ($Program -and (Test-Path -LiteralPath $Program)) { $Version = (Get-Item -LiteralPath $Program).VersionInfo }
  } catch { }
  [ordered]@{
    service = $Service.Name
    state = [string]$Service.State
    executable = $(if ($Program) { ($Program -split '[\\/]')[-1] } else { $null })
    product = $Version.ProductName
    version = $Version.ProductVersion
    company = $Version.CompanyName
    association = 'service_path_candidate_not_adapter_owner'
  }
}

Write-DiagnosticPhase 'related_software'
if ($VslInput.related_software) {
  $Known = 'oppo|oplus|wireguard|clash|mihomo|zerotier|tailscale|openvpn|nordvpn|panta'
  $Software = @(Get-CimInstance Win32_Service | Where-Object { $_.PathName -match $Known } |
    Select-Object -First 12 | ForEach-Object { Get-ServiceRow $_ })
  $Sections.related_software = 'present'
} else {
  $Sections.related_software = 'not_requested'
}
Write-Snapshot
Write-DiagnosticPhase 'complete'
`
